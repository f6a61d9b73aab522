import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { ChannelRules, JudgedMessage } from '#src/community/protocol/rules/channel-rules.ts';
import type { ChatRow } from './types.ts';

const REFERENCES: readonly (string | undefined)[] = ['q', 'e', 'E'];

const referredIds = rememberPerRow(({ tags }: JudgedMessage) =>
  tags.flatMap(([name, id]) => (id && REFERENCES.includes(name) ? id : [])),
);

/**
 * Judges answers as if they were no older than the messages they refer to. Authors choose their dates, and answers are
 * shown at their message whatever the date. Otherwise, members could answer new messages by backdating the answer to a
 * time when they were still allowed to write.
 */
export function judgeAnswers(
  { collapse, hold, isSilenced }: ChannelRules,
  messages: readonly ChatRow[],
): Omit<ChannelRules, 'standing'> {
  let sentMs: ReadonlyMap<string, number> | undefined;
  const dated = (message: JudgedMessage): JudgedMessage => {
    const ids = referredIds(message);
    if (ids.length === 0) return message;
    const known = (sentMs ??= new Map(messages.map(({ ms, rumorId }) => [rumorId, ms])));
    const ms = ids.reduce((latest, id) => Math.max(latest, known.get(id) ?? 0), message.ms);
    return ms === message.ms ? message : { ...message, ms };
  };
  return {
    ...(collapse && { collapse: (message) => collapse(dated(message)) }),
    ...(hold && { hold: (message) => hold(dated(message)) }),
    ...(isSilenced && { isSilenced: (message) => isSilenced(dated(message)) }),
  };
}
