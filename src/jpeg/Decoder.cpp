/*
 * Decodes through whichever codec took the stream and counts the lines handed out. Reading and
 * copying go by the turbo pointer: where it is null, the own codec is at work. What the codecs
 * allocate hangs on the decoder's arena. Lines only move forward, so a caller skips to its first
 * line and then reads.
 */
#include "jpeg/Decoder.h"

#include "base/Log.h"
#include "jpeg/own/OwnCodec.h"
#include "jpeg/turbo/TurboCodec.h"

namespace jpeg
{
Outcome Decoder::Open(JpegBytes stream, Format color)
{
    // Assigning a fresh decoder swaps the old arena into the temporary, whose destructor frees it.
    if (jpgDoRunLibJPEG()) {
        *this = {};
        const Outcome opened = jpgLibJPEGDecoderInitialize(stream, color, m_memory, m_pTurbo, m_picture);
        if (!opened.Failed() || opened == NO_MEMORY) // a lack of memory must not give other pixels
            return opened;
    }
    return OpenWithOwnCodec(stream, color);
}

Outcome Decoder::OpenWithOwnCodec(JpegBytes stream, Format color)
{
    *this = {};
    return jpgTranslateMessage(QMJPGWriteJFIF(stream, color, m_memory, m_pOwn, m_picture));
}

Outcome Decoder::CopyStream()
{
    return m_pTurbo ? CopyRestOfStream(*m_pTurbo, m_memory) : SUCCESS;
}

Outcome Decoder::Read(const Page &lines)
{
    if (!lines || lines.nWidth != m_picture.nWidth || lines.format != m_picture.format || lines.nHeight < 1 ||
        lines.nHeight > m_picture.nHeight - m_nNextLine || lines.nBytesPerLine < lines.RowBytes()) {
        QM_LOG(LOG_API, "Error!!Bad value: pbyBuffer=%p, lLinesNum=%d, lBytesPerLine=%d\n", lines.pPixels,
               lines.nHeight, lines.nBytesPerLine);
        return BAD_DATA;
    }
    // Counted before decoding, so a failed read uses up its lines too.
    m_nNextLine += lines.nHeight;
    return m_pTurbo ? jpgLibJPEGDecoderReadStrip(*m_pTurbo, m_memory, lines)
                    : jpgTranslateMessage(QMJPGJpegDecoderStrip(*m_pOwn, lines));
}

Outcome Decoder::Skip(int nLines)
{
    constexpr int AT_A_TIME = 16;
    if (nLines <= 0)
        return SUCCESS;
    const PageBuffer unwanted = MakePageRetry(m_picture.nWidth, AT_A_TIME, m_picture.format);
    if (!unwanted)
        return NO_MEMORY;
    // Unwanted lines are decoded into one small page again and again: 40 lines take reads of 16,
    // 16 and 8.
    for (; nLines > 0; nLines -= AT_A_TIME)
        if (const Outcome read = Read(unwanted.Region(0, 0, unwanted.nWidth, std::min(nLines, AT_A_TIME)));
            read.Failed())
            return read;
    return SUCCESS;
}
} // namespace jpeg
