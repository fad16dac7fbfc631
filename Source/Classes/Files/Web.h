#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Core/String.h"

#include <functional>
#include <memory>

// Transfers block, and may run on any thread. Platform/System/Http.h has requests with headers and a status.

namespace BrelkEngine {

/// Gets the fraction done, 0 while the size is unknown, on the downloading thread. False cancels.
using DownloadCallback = std::function<bool(float progress, std::shared_ptr<Object> extra)>;

/// The body of the reply, also of an error page. Empty when the transfer fails or breaks off, or passes 1 GiB. Never
/// cached.
String FetchUrl(const String& url);

/// Escapes spaces and "+" in the address. On failure, an error status or cancellation the destination is untouched.
bool DownloadFile(const WString& url, const WString& destination, const DownloadCallback& callback = nullptr,
                  std::shared_ptr<Object> extra = nullptr);

/// Where the web cache keeps a URL; always inside the cache folder. Empty for anything but a URL.
WString WebCachePath(const WString& url);

/// The cached file of a URL, downloaded first when it is missing or `refresh` is set. Empty on failure: also when the
/// server stays silent, and for a file that takes an hour or is longer than `maxBytes`.
WString CacheUrl(const WString& url, bool refresh = false, uint64_t maxBytes = uint64_t(4) << 30);

/// How long CacheUrl(), and with it every read of a URL, waits for a silent server: 5 seconds unless this is called.
void SetSilenceLimit(int seconds);

bool ClearWebCache();

} // namespace BrelkEngine
