#include "Classes/Files/BinaryReader.h"
#include "Tests/Base/Files/InTempFolder.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
using namespace testing;

using namespace std::string_literals;
using Streams = InTempFolder;

TEST_F(Streams, FilesAndMemoryHoldTheSameBytes) {
    const std::shared_ptr<Stream> streams[] = {OpenFile("file"), CreateBufferStream()};
    for (const auto& stream : streams) {
        stream->WriteShort(-2);
        stream->WriteFloat(1);
        stream->WriteString("a");
        stream->WriteLine("b");
        stream->WriteWString("€");
        stream->Align(8);
        stream->Seek(0);
        EXPECT_EQ(TextOf(stream->ReadRemaining()), "\xFE\xFF\0\0\x80\x3F"
                                                   "a\0b\r\n\xAC\x20\0\0\0"s);

        stream->Seek(0);
        EXPECT_EQ(stream->ReadShort(), -2);
        stream->WriteFloat(2);
        EXPECT_EQ(stream->ReadString(), "a");
        EXPECT_EQ(stream->ReadLine(), "b");
        EXPECT_EQ(stream->ReadWString(), "€");
        EXPECT_EQ(stream->ReadInt(), 0);
        stream->Seek(2);
        EXPECT_EQ(stream->ReadFloat(), 2);
        EXPECT_ANY_THROW(stream->Seek(17));
    }
}

TEST_F(Streams, LinesEndInEveryConvention) {
    const auto stream = ReadFile(folder.Write("f", "a\r\nb\rc\n\nd\0e\r"s));
    std::vector<std::string> lines;
    while (!stream->Eof()) lines.push_back(stream->ReadLine());
    EXPECT_THAT(lines, ElementsAre("a", "b", "c", "", "d", "e"));
}

TEST_F(Streams, MisuseAndLostWritesAreReported) {
    const auto stream = ReadFile(folder.Write("f", "abc"));
    char bytes[4];
    EXPECT_THAT([&] { stream->Read(bytes, 4); }, Raises("End of file reached"));
    EXPECT_THAT([&] { stream->WriteByte(1); }, Raises("Stream does not have write permission."));

    const auto full = WriteFile("/dev/full");
    full->WriteInt(1);
    EXPECT_THAT([&] { full->Close(); }, Raises("Error closing file."));
}

TEST(Buffers, RefuseAccessOutsideThemselves) {
    const auto buffer = BufferOf("abcdef");
    EXPECT_THAT([&] { buffer->PokeInt(3, 0); }, Raises("Illegal buffer offset."));
    EXPECT_THAT([&] { buffer->PeekInt(UINT64_MAX - 1); }, Raises("Illegal buffer offset."));
    EXPECT_THAT([&] { buffer->PokeString(0, "sixsix"); }, Raises("Illegal buffer offset."));
    EXPECT_THAT([&] { buffer->CopyFrom(0, buffer, 2, 3); }, Raises("Memory copy overlap."));
    EXPECT_THAT([&] { CreateStaticBuffer(buffer->Data(), 2, buffer)->Resize(3); },
                Raises("Cannot resize static bank."));

    buffer->CopyFrom(0, buffer, 3, 3);
    EXPECT_EQ(buffer->PeekString(1), "bcabc");
    const auto stream = CreateBufferStream(buffer);
    stream->Seek(6);
    stream->Write(buffer, 0, 6);
    EXPECT_EQ(TextOf(buffer), "abcabcabcabc");
}

TEST(BinaryReading, ChecksCountsBeforeAllocating) {
    BinaryReader in(BufferOf("\x01\x02name\0\0rest"s));
    EXPECT_EQ(in.Read<uint16_t>(), 0x0201);
    EXPECT_EQ(in.ReadString(6), "name");
    EXPECT_THROW(in.Array<uint32_t>(1ull << 62), FormatError);
    EXPECT_THROW(in.Array<uint8_t>(-1), FormatError);
    EXPECT_THROW(in.ReadString(), FormatError);

    MemReader chunk = in.Chunk(2);
    EXPECT_THROW(chunk.Read<uint32_t>(), FormatError);
    for (int depth = 1; depth < MemReader::MAX_NESTING; ++depth) chunk = chunk.Chunk(2);
    EXPECT_THROW(chunk.Chunk(2), FormatError);
}
