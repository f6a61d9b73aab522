import { npubEncode, nprofileEncode } from 'nostr-tools/nip19';
import { expect, test, vi } from 'vitest';
import { pubkeyFromMention, runSlashCommand, type SlashCommandHandlers } from './run-slash-command.ts';
import { filterSlashCommands, parseSlashCommand, type SlashCapability } from './slash-commands.ts';

const BOB = 'b0'.repeat(32);
const npub = npubEncode(BOB);

/** Runs the typed text and returns the first handler called, with its arguments. */
async function run(
  text: string,
  { canModerate = true, ...own }: { canModerate?: boolean } & Partial<SlashCommandHandlers> = {},
) {
  const parsed = parseSlashCommand(text);
  if (!parsed) return 'no command';
  const calls: unknown[] = [];
  const note = (name: string) => (value?: unknown) => void calls.push(name, value);
  const handlers = {
    onError: note('error'),
    send: note('send'),
    openMention: note('mention'),
    onAction: note('action'),
    ...own,
  };
  await runSlashCommand(parsed.command, parsed.arg, { canModerate, resolvePubkey: pubkeyFromMention }, handlers);
  return calls;
}

test.each([
  ['/ME  waves ', ['send', '\u200b/me waves']],
  ['/me\nwaves\nagain', ['send', '\u200b/me waves\nagain']],
  ['/me  ', ['error', 'Usage: /me <action>']],
  ['/shrug', ['send', '\u00af\\_(\u30c4)_/\u00af']],
  ['/shrug ok ', ['send', 'ok \u00af\\_(\u30c4)_/\u00af']],
  ['/tableflip', ['send', '(\u256f\u00b0\u25a1\u00b0)\u256f\ufe35 \u253b\u2501\u253b']],
  ['/unflip', ['send', '\u252c\u2500\u252c \u30ce( \u309c-\u309c\u30ce)']],
  ['/mention', ['mention', undefined]],
  ['/slap', ['mention', '/slap ']],
  ['/slap bob', ['send', '\u200b/me slaps bob around a bit with a large trout']],
  ['/slap  bob  with   a hat', ['send', '\u200b/me slaps bob with a hat']],
  ['/thread', ['action', { kind: 'openThread' }]],
  [`/remove nostr:${npub}`, ['action', { kind: 'kick', pubkey: BOB }]],
  [`/ban ${npub} for  spam`, ['action', { kind: 'ban', pubkey: BOB, reason: 'for  spam' }]],
  [`/ban bob ${npub}`, ['action', { kind: 'ban', pubkey: BOB, reason: npub }]],
  ['/kick', ['error', 'Say who, for example with @ and the name.']],
  ['/kick bob', ['error', "Couldn't find that user. Mention them with @ or paste their profile ID."]],
  ['/shrug-it', 'no command'],
  ['/shrugs', 'no command'],
  ['/', 'no command'],
  ['so /shrug', 'no command'],
])('runSlashCommand runs %j', async (text, effect) => expect(await run(text)).toEqual(effect));

test('runSlashCommand reports an error for a command that is not available', async () => {
  expect(await run('/kick', { canModerate: false })).toEqual([
    'error',
    "You don't have permission to moderate this channel.",
  ]);
  expect(await run('/shrug', { isAllowed: ({ name }) => name === 'me' })).toEqual([
    'error',
    "/shrug isn't available here.",
  ]);
  expect(await run('/poll', { onAction: undefined })).toEqual(['error', "/poll isn't available here."]);
});

test('runSlashCommand rejects if the action of the chat fails', async () => {
  await expect(
    run('/thread', { onAction: vi.fn<() => Promise<void>>().mockRejectedValue(new Error('offline')) }),
  ).rejects.toThrow('offline');
});

const thread = new Set<SlashCapability>(['thread']);
test.each([
  ['', false, undefined, 'me shrug tableflip unflip poll mention thread slap'],
  ['', true, thread, 'me shrug tableflip unflip mention thread slap'],
  ['RE', true, undefined, 'kick'],
  ['re', false, undefined, ''],
] as const)('typing /%s lists the available commands', (typed, canModerate, capabilities, names) => {
  const listed = filterSlashCommands(typed, canModerate, capabilities).map(({ name }) => name);
  expect(listed.join(' ')).toBe(names);
});

test.each([
  [`hey NOSTR:${npub.toUpperCase()}!`, BOB],
  [nprofileEncode({ pubkey: BOB, relays: ['wss://a.example'] }), BOB],
  ['npub1qqqq', undefined],
  ['bob', undefined],
])('pubkeyFromMention(%j)', (text, pubkey) => expect(pubkeyFromMention(text)).toBe(pubkey));
