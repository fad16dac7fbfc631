# Run by the target LocalRelease with SOURCE, BUILD and PROGRAMS. Copies keep their times, so the launcher offers an
# update only when the build has changed something, and large files that have not changed are not copied again.

set(channel ${BUILD}/Channels/Local)

# The small files are laid out anew, so that what has left the sources leaves the release.
file(REMOVE_RECURSE ${channel}/common ${channel}/linux/Drivers ${channel}/linux/Include ${channel}/linux/Plugins)

file(GLOB data RELATIVE ${SOURCE}/Data ${SOURCE}/Data/*)
list(APPEND data Materials Docs) # the build adds these
list(REMOVE_DUPLICATES data)
list(REMOVE_ITEM data service.json background.jpg) # the launcher's own
list(TRANSFORM data PREPEND ${BUILD}/bin/)
file(COPY ${data} ${SOURCE}/Examples DESTINATION ${channel}/common)

file(GLOB drivers ${BUILD}/bin/Drivers)
file(COPY ${BUILD}/bin/Plugins ${drivers} ${PROGRAMS} DESTINATION ${channel}/linux)
execute_process(COMMAND ${CMAKE_COMMAND} --install ${BUILD} --component SDK --prefix ${channel}/linux
    OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
