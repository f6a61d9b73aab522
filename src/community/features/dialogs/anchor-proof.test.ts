import { utf8ToBytes } from '@noble/hashes/utils.js';
import { getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { canBeAnchor } from './anchor-proof.ts';

const SECRET = new Uint8Array(32).fill(1);
const PUBKEY = getPublicKey(SECRET) as Pubkey;
const CHANNEL = 'a'.repeat(64) as ChannelId;
const KEY = deriveChannelStreamKey(new Uint8Array(32), new Uint8Array(32), 0n as never);

const wrapped = (kind: number, content: string, tags: string[][]) => {
  const rumor = buildStreamRumor({ kind, content, tags, pubkey: PUBKEY, ms: 1_700_000_000_123 });
  return wrapGuestbookRumor(rumor, KEY, new SecretKeySigner(SECRET));
};

test.each([['a'], ['é'], ['"']])(
  'the longest message of %s that canBeAnchor accepts fits into the dialog’s entry',
  async (letter) => {
    let length = 1;
    while (canBeAnchor(letter.repeat(length + 100), [])) length += 100;
    expect(length * utf8ToBytes(JSON.stringify(letter).slice(1, -1)).length).toBeGreaterThan(18_000);

    const proof = await wrapped(9, letter.repeat(length), channelBindingTags(CHANNEL, 0n as never));
    const entry = { app: 'app.ostrel.dialogs.v1', community: CHANNEL, type: 'anchor', dialogId: CHANNEL };
    const content = JSON.stringify({ ...entry, anchor: { id: CHANNEL, source: CHANNEL }, proof });
    const wrap = await wrapped(30_078, content, [['d', `app.ostrel.dialogs.v1:${CHANNEL}`]]);
    expect(openStreamRumor(wrap, KEY).content).toBe(content);
  },
);
