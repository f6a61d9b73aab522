import { expect, test } from 'vitest';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { tombstoneRoot } from '#src/chat/timeline/list/threads/tombstone.ts';
import { threadReplyTags, threadRootIn } from './thread-messages.ts';

const [ROOT, REPLY, ANA, BEN] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
];
const root: TimelineMessage = { id: ROOT, pubkey: ANA, kind: 9, created_at: 1, content: '', tags: [['h', 'general']] };
const reply: TimelineMessage = { ...root, id: REPLY, pubkey: BEN, tags: [['e', ROOT, '', 'reply']] };

/** The tags that the composer creates for a message that mentions Ana. */
const WRITTEN = [
  ['h', 'general'],
  ['p', ANA],
  ['emoji', 'plank', 'https://boats.example/plank.png'],
];
const [CHANNEL, , EMOJI] = WRITTEN;

test.each([
  ['the first message', root, [['p', ANA], CHANNEL, ['e', ROOT, '', 'reply'], EMOJI]],
  ['a reply', reply, [['p', BEN], CHANNEL, ['e', ROOT, '', 'root'], ['e', REPLY, '', 'reply'], ['p', ANA], EMOJI]],
  ['a message that is not loaded', tombstoneRoot(ROOT), [CHANNEL, ['e', ROOT, '', 'reply'], ['p', ANA], EMOJI]],
])('threadReplyTags for a reply to %s names the thread and each user once', (_, parent, tags) =>
  expect(threadReplyTags('general', parent, WRITTEN)).toEqual(tags),
);

test('threadRootIn applies edits by the author of the first message, but not by other users', () => {
  const edit = (pubkey: string, content: string): TimelineMessage => ({
    ...root,
    id: pubkey,
    pubkey,
    kind: 40003,
    created_at: 2,
    content,
    tags: [['e', ROOT]],
  });
  const events = [{ ...root, content: 'Blue' }, reply, edit(ANA, 'Red'), edit(BEN, 'Beige')];
  expect(threadRootIn(events, ROOT)).toMatchObject({ id: ROOT, content: 'Red' });
});
