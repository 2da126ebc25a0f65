#include "mrz/fields/MRDRead.h"

#include "base/Threads.h"

namespace mrz
{
namespace
{
struct Job {
    int nLine, nPosition;
    Group group;
};

// The two positions of the document code belong to no field.
int ListJobs(const Form &form, Job *pJobs)
{
    int nJobs = 0;
    for (const Field &field : form.fields) {
        const int nEnd = field.nFirst + field.nLength;
        for (int i = field.test == Test::COMPOSITE ? nEnd - 1 : field.nFirst; i < nEnd; ++i)
            pJobs[nJobs++] = {field.nLine, i, field.group};
        if (field.HasCheckDigit())
            pJobs[nJobs++] = {field.nLine, nEnd, MRD_MODE_DIGIT};
    }
    return nJobs;
}

// Optional data that is left empty may have a filler for its check digit.
void RetryAsFiller(const ConstPage &gray, const MRDCharBox &box, const Classifier &classifier, MRDCharCandidates &digit)
{
    if (digit.chChar != UNREAD)
        return;
    const Candidate letter = classifier.RecognizeAlone(gray, box, MRD_MODE_ALPHA);
    if (letter.chChar == FILLER && letter.dShare != 0)
        digit = {FILLER, true, 1, {FILLER}};
}
} // namespace

MRDCharCandidates CandidatesOf(const Ballot &ballot, Group group)
{
    MRDCharCandidates read = {ballot.best.chChar, false, ballot.nCount};
    std::ranges::transform(ballot.candidates, read.achCandidates, &Candidate::chChar);
    const bool bZero = std::ranges::count(read.Candidates(), '0'), bLetter = std::ranges::count(read.Candidates(), 'O');
    // Numbers are full of zeros and rarely hold an "O", so the zero wins a split vote. Otherwise two such errors in one
    // number could cancel in its check digit.
    if (group == MRD_MODE_ALNUM && bZero && read.chChar == 'O') {
        read.chChar = '0';
        std::swap(*std::ranges::find(read.achCandidates, '0'), *std::ranges::find(read.achCandidates, 'O'));
    }
    if (group == MRD_MODE_ALNUM && bZero != bLetter)
        read.achCandidates[read.nCount++] = bZero ? 'O' : '0';
    read.bSure = read.chChar != UNREAD && read.nCount == 1;
    return read;
}

void MRDReadData(const ConstPage &gray, const ZoneLayout &layout, const Classifier &classifier, MRDWorkRecord &work)
{
    Job aJobs[MOST_LINES * LONGEST_LINE];
    const int nJobs = ListJobs(work.form, aJobs);
    ForRows(Classifier::SLOTS, [&](int nSlot) {
        for (int i = nSlot; i < nJobs; i += Classifier::SLOTS) {
            const auto [nLine, nPosition, group] = aJobs[i];
            const Ballot ballot = classifier.MRDRecognizeChar(gray, layout.boxes[nLine][nPosition], group, nSlot);
            work.positions[nLine][nPosition] = CandidatesOf(ballot, group);
        }
    });
    for (const Field &field : work.form.fields)
        if (const int nDigit = field.nFirst + field.nLength; field.test == Test::DIGIT_OR_FILLER)
            RetryAsFiller(gray, layout.boxes[field.nLine][nDigit], classifier, work.positions[field.nLine][nDigit]);
    QM_LOG_AT(LOG_API, "MRD %s action success.\n", work.form.names.szRead);
}
} // namespace mrz
