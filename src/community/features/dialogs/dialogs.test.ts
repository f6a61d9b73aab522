import { expect, test, vi } from 'vitest';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { changedFields } from './changed-fields.ts';
import { dialogActivity } from './dialog-activity.ts';
import { dialogIdOf, normalizeDialogTags, parseDialogEntry } from './dialog-entries.ts';
import { foldDialogs, messageTagsKey, wasMemberAt } from './fold-dialogs.ts';

const hex = (letter: string) => letter.repeat(64);
const COMMUNITY = hex('0') as CommunityId;
const [CHAT, GONE, HIDDEN] = ['a', 'b', 'c'].map(hex) as [string, string, string];
const [ANN, BEN, STAFF] = ['1', '2', '3'].map(hex) as [string, string, string];
const DIALOG = hex('d');
const SALT = hex('f');
const MADE_BY_ANN = dialogIdOf(ANN as Pubkey, SALT);
const MESSAGE = hex('e');
const ANSWERED = hex('7');
const IMAGE = { url: 'https://media.example/1', key: hex('4'), nonce: '5'.repeat(32), hash: hex('6') };

interface Written {
  readonly by: string;
  readonly says: Record<string, unknown>;
}
const dialog = (change: Record<string, unknown> = {}) => ({
  type: 'dialog',
  dialog: { id: DIALOG, title: 'Roofs', messages: [{ id: MESSAGE, source: CHAT }], topicIds: [], tags: [], ...change },
});
const anchor = (id: string) => ({
  type: 'anchor',
  dialogId: DIALOG,
  anchor: { id, source: CHAT, added: 9_999_999_999 },
  proof: { id, pubkey: ANN, kind: 1059, created_at: 1, content: '', tags: [], sig: '' },
});
const deletion = (dialogAuthor: string) => ({ type: 'delete-dialog', dialogId: DIALOG, dialogAuthor });

function fold(...written: readonly Written[]) {
  const entries = written.flatMap(({ by, says }, index) => {
    const text = JSON.stringify({ app: 'app.ostrel.dialogs.v1', community: COMMUNITY, ...says });
    const entry = parseDialogEntry(text, COMMUNITY);
    return entry ? [{ entry, rumor: { rumorId: hex(String(index)), author: by, ms: index } as PlainRumor }] : [];
  });
  return foldDialogs(entries, {
    judgePlace: (id) => (id === HIDDEN ? 'closed' : id === GONE ? 'gone' : 'shared'),
    wasMember: () => true,
    isBanned: (author) => author === hex('9'),
    isModerator: (author) => author === STAFF,
    provenAnchors: new Set([hex('1'), hex('2'), hex('3')]) as never,
    answeredAnchors: new Set([ANSWERED]) as never,
  });
}

test.each<[string, readonly Written[], object | undefined]>([
  [
    'another member cannot change a dialog',
    [
      { by: ANN, says: dialog() },
      { by: BEN, says: dialog({ title: 'Mine' }) },
    ],
    { title: 'Roofs', author: ANN },
  ],
  [
    'staff can change another member’s dialog',
    [
      { by: ANN, says: dialog() },
      { by: STAFF, says: dialog({ title: 'Roof tops' }) },
    ],
    { title: 'Roof tops', author: ANN, createdAt: 0 },
  ],
  [
    'an edit without an image keeps the image',
    [
      { by: ANN, says: dialog({ image: IMAGE }) },
      { by: ANN, says: dialog() },
    ],
    { image: IMAGE },
  ],
  [
    'an edit with the image null removes the image',
    [
      { by: ANN, says: dialog({ image: IMAGE }) },
      { by: ANN, says: dialog({ image: null }) },
    ],
    { image: null },
  ],
  [
    'another member cannot take over a dialog with an earlier date',
    [
      { by: BEN, says: dialog({ id: MADE_BY_ANN, salt: SALT, title: 'Mine' }) },
      { by: ANN, says: dialog({ id: MADE_BY_ANN, salt: SALT }) },
      { by: BEN, says: dialog({ id: MADE_BY_ANN, title: 'Mine' }) },
    ],
    { title: 'Roofs', author: ANN },
  ],
  ['an unknown colour is ignored', [{ by: ANN, says: dialog({ color: 8 }) }], { id: DIALOG }],
  [
    'a dialog that links to a hidden channel is dropped',
    [{ by: ANN, says: dialog({ topicIds: [HIDDEN] }) }],
    undefined,
  ],
  [
    'a deleted topic is removed from a dialog',
    [{ by: ANN, says: dialog({ topicIds: [GONE, CHAT] }) }],
    { topicIds: [CHAT] },
  ],
  [
    'another member cannot delete a dialog, even in advance',
    [
      { by: BEN, says: deletion(BEN) },
      { by: ANN, says: dialog() },
      { by: BEN, says: deletion(ANN) },
    ],
    { author: ANN },
  ],
  [
    'a deleted dialog cannot be restored',
    [
      { by: ANN, says: dialog() },
      { by: ANN, says: deletion(ANN) },
      { by: ANN, says: dialog() },
    ],
    undefined,
  ],
  [
    'staff can delete another member’s dialog',
    [
      { by: ANN, says: dialog() },
      { by: STAFF, says: deletion(ANN) },
      { by: BEN, says: dialog() },
    ],
    undefined,
  ],
  ['a dialog with an invisible title is dropped', [{ by: ANN, says: dialog({ title: '\u200b' }) }], undefined],
  ['a dialog by a banned member is dropped', [{ by: hex('9'), says: dialog() }], undefined],
])('foldDialogs: %s', (_, written, expected) => {
  expect(fold(...written).dialogs).toMatchObject(expected ? [expected] : []);
});

test('each member’s first anchor is kept, and later ones by the same member are ignored', () => {
  const banned = hex('9');
  const { dialogs } = fold(
    { by: ANN, says: dialog() },
    { by: banned, says: anchor(hex('6')) },
    { by: ANN, says: anchor(hex('4')) },
    { by: ANN, says: anchor(hex('8')) },
    { by: BEN, says: anchor(hex('5')) },
  );
  expect(dialogs[0]?.anchors.map(({ author, id }) => [author, id])).toEqual([
    [banned, hex('6')],
    [ANN, hex('4')],
  ]);
});

test('an anchor with replies is kept, even if its author adds another one with an earlier date', () => {
  const { dialogs } = fold(
    { by: ANN, says: dialog() },
    { by: BEN, says: anchor(hex('8')) },
    { by: BEN, says: anchor(ANSWERED) },
  );
  expect(dialogs[0]?.anchors).toEqual([{ id: ANSWERED, source: CHAT, author: BEN }]);
});

test('only the author of a message can set its hashtags', () => {
  const tagged = (messageAuthor: string, tags: string[]) => ({
    type: 'message-tags',
    source: CHAT,
    id: MESSAGE,
    messageAuthor,
    tags,
  });
  const { messageTags } = fold(
    { by: ANN, says: tagged(ANN, ['roof']) },
    { by: BEN, says: tagged(BEN, ['spam']) },
    { by: BEN, says: tagged(ANN, []) },
  );
  expect(messageTags.get(messageTagsKey(CHAT, { id: MESSAGE, pubkey: ANN }))).toEqual(['roof']);
});

test('normalizeDialogTags returns the same tags in every language of the device', () => {
  vi.spyOn(String.prototype, 'toLocaleLowerCase').mockReturnValue('ı'); // as in Turkish
  expect(normalizeDialogTags(['#Foo', 'foo', '##bar', 'a b', '', 'I'])).toEqual(['foo', 'bar', 'i']);
  vi.restoreAllMocks();
});

test('changedFields returns only the fields that the user has changed', () => {
  const before = { title: 'Roofs', tags: ['tin'], topicIds: [], color: undefined, image: IMAGE };
  const input = { title: 'Roofs', tags: ['tin', 'rain'], topicIds: [], color: null, image: { ...IMAGE } };
  expect(changedFields(before as never, input as never)).toEqual({ tags: ['tin', 'rain'] });
  expect(changedFields(before as never, { ...input, image: null } as never)).toHaveProperty('image', null);
});

test('wasMemberAt counts members from a snapshot as members before it', () => {
  const entry = (state: 'join' | 'leave', ms: number, fromSnapshot = false) => ({ state, ms, fromSnapshot });
  const history = new Map([
    [ANN, [entry('join', 5, true)]],
    [BEN, [entry('join', 5)]],
    [STAFF, [entry('leave', 1), entry('join', 5, true)]],
  ]) as never;
  const wasMember = (ms: number) => [ANN, BEN, STAFF].map((member) => wasMemberAt(history, member as Pubkey, ms));
  expect([wasMember(2), wasMember(5)]).toEqual([
    [true, false, false],
    [true, true, true],
  ]);
});

test('dialogActivity counts replies to replies, and each thread as a branch', () => {
  const message = (id: string, pubkey: string, created_at: number, tags: string[][] = []) => ({
    id,
    pubkey,
    created_at,
    kind: tags.length > 0 ? 1111 : 9,
    content: '',
    tags: [['channel', CHAT], ...tags],
  });
  const answers = [
    message(MESSAGE, ANN, 1),
    message('a1', BEN, 2, [
      ['E', MESSAGE],
      ['e', MESSAGE],
    ]),
    message('a2', ANN, 4, [
      ['E', MESSAGE],
      ['e', 'a1'],
    ]),
    message('b1', BEN, 3, [
      ['E', 'other'],
      ['e', MESSAGE],
    ]),
    message('else', BEN, 9),
  ];
  const activity = dialogActivity({ anchors: [], messages: [{ id: MESSAGE, source: CHAT } as never] }, answers);
  expect(activity).toMatchObject({ count: 4, branches: 2, participants: [ANN, BEN], latest: 4 });
});
