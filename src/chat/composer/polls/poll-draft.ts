import type { NewPoll, PollOption } from '../../timeline/fold/types.ts';

export const MIN_POLL_OPTIONS = 2;

/** A poll whose question is the composer's text. Its options are kept while the editor is closed. */
export interface PollDraft extends Omit<NewPoll, 'question'> {
  readonly isOpen: boolean;
  readonly isPublishing?: boolean;
}

export const newPollOption = (): PollOption => ({ id: Math.random().toString(36).slice(2, 8), label: '' });

export const newPollDraft = (): PollDraft => ({
  isOpen: false,
  options: [newPollOption(), newPollOption()],
  pollType: 'singlechoice',
  durationDays: 7,
});

export const filledOptions = ({ options }: PollDraft): readonly PollOption[] =>
  options.map(({ id, label }) => ({ id, label: label.trim() })).filter(({ label }) => label);
