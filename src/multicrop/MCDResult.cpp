// The documents of the last flatbed scan, from the run that cut them until the caller has fetched them.
#include "multicrop/MultiCrop.h"
#include "platform/Locks.h"

namespace
{
struct {
    struct {
        LastingPage page;
        float fAngle = 0.0f;
    } documents[MCD_MAX_DOCUMENTS];
    int MCD_OutNumber = 0;
    int MCD_Index = 0; // of the next to go out
} MCDResult;
} // namespace

void KeepDocuments(MultiCropAnswer &&answer)
{
    DropWaitingDocuments();
    for (CutDocument &document : answer.Documents())
        if (document.page)
            MCDResult.documents[MCDResult.MCD_OutNumber++] = {Keep(std::move(document.page)), document.fAngle};
    answer.nDocuments = 0;
}

int WaitingDocumentCount()
{
    return MCDResult.MCD_OutNumber - MCDResult.MCD_Index;
}

float MCDGetAngle(int index)
{
    return MCDResult.documents[index].fAngle;
}

CutDocument TakeWaitingDocument()
{
    if (WaitingDocumentCount() == 0)
        return {};
    auto &next = MCDResult.documents[MCDResult.MCD_Index++];
    return {.page = {next.page, Buffer<std::uint8_t>(next.page.block.release())}, .fAngle = next.fAngle};
}

void DropWaitingDocuments()
{
    for (int i = 0; i < MCDResult.MCD_OutNumber; ++i)
        MCDResult.documents[i] = {};
    MCDResult.MCD_OutNumber = MCDResult.MCD_Index = 0;
}

void ReleaseWaitingDocuments()
{
    const platform::Hold lock(platform::LOCK_MULTI_STREAM);
    DropWaitingDocuments();
}
