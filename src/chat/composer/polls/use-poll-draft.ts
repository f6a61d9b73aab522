import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from 'react';
import { draftReady, readComposerDraft, saveComposerDraft } from '../draft/composer-drafts.ts';
import { filledOptions, newPollDraft, type PollDraft } from './poll-draft.ts';

/** The poll in a composer, which is saved with the chat's draft. `key` must stay the same while the composer is mounted. */
export function usePollDraft(key: string): {
  readonly poll: PollDraft;
  readonly setPoll: Dispatch<SetStateAction<PollDraft>>;
  /** Call this when the poll is published, also if the composer is gone. */
  readonly clear: () => void;
} {
  const [poll, setPoll] = useState<PollDraft>(() => readComposerDraft(key).poll ?? newPollDraft());
  const stored = useRef(poll);
  useEffect(() => {
    if (poll === stored.current) return;
    stored.current = poll;
    const { isPublishing: _, ...kept } = poll;
    const isBegun = poll.isOpen || filledOptions(poll).length > 0;
    saveComposerDraft(key, { poll: isBegun ? kept : undefined });
  }, [key, poll]);
  useEffect(() => {
    const shown = stored.current;
    let isGone = false;
    void draftReady(key).then(() => {
      const { poll: kept } = readComposerDraft(key);
      if (isGone || !kept || stored.current !== shown) return;
      stored.current = kept;
      setPoll(kept);
    });
    return () => {
      isGone = true;
    };
  }, [key]);
  return {
    poll,
    setPoll,
    clear() {
      saveComposerDraft(key, { poll: undefined });
      stored.current = newPollDraft();
      setPoll(stored.current);
    },
  };
}
