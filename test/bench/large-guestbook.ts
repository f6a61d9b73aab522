// A community whose guestbook is the largest part of what a new device downloads.
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import './fast-signatures.ts';
import type { MemberName } from '../network/seed-members.ts';
import { openChat, openDevice, SETTLED_MS, signIn } from './chat.ts';
import { joinCommunities } from './joined-communities.ts';

/**
 * Fills a guestbook with the joins of generated members, one minute apart and going back from now,
 * then counts how many of them reach a new device over its sockets. `fillGuestbook` comes first,
 * because its result carries the stream's public key by which `entriesSent` recognises an entry.
 * Both run against the same chat network.
 */
export const MEMBERS = 6_000;
const MINUTE_MS = 60_000;

interface Guestbook {
  readonly address: string;
  readonly reader: MemberName;
}

/** Creates a community that nobody but `reader` has joined, and fills its guestbook. */
export async function fillGuestbook(reader: MemberName): Promise<Guestbook> {
  const { relays } = (await openChat()).network;
  const [community] = await joinCommunities(reader, 1);
  const stream = currentGuestbookStreamKey(community!);
  // Read once, before the loop changes the clock offset, so that all joins count back from the
  // same moment.
  const startMs = nowMs();
  for (let index = 1; index <= MEMBERS; index++) {
    const secretKey = generateSecretKey();
    // Moves the clock back as far as the join's own time, so that a timestamp taken from the clock
    // during wrapping agrees with it. For the last index, 6,000, both lie 100 hours back.
    setClockOffset(-index * MINUTE_MS);
    const join = buildJoinRumor(getPublicKey(secretKey) as Pubkey, startMs - index * MINUTE_MS);
    const wrap = await wrapGuestbookRumor(join, stream, new SecretKeySigner(secretKey));
    for (const relay of relays) relay.add(wrap);
  }
  resetClockOffset();
  return { address: stream.pk, reader };
}

/** How many guestbook entries the relays send to a new device in total until it has all of them. */
export async function entriesSent({ address, reader }: Guestbook): Promise<number> {
  const page = await openDevice();
  const known = new Set<string>();
  let sent = 0;
  // Listens before signing in, so that no early frame is lost. An id that arrives from two relays
  // adds 2 to `sent` but 1 to `known`, which is why completeness depends on the set.
  const isWhole = new Promise<void>((resolve) => {
    page.on('websocket', (socket) =>
      socket.on('framereceived', ({ payload }) => {
        const [, id] = /^\["EVENT".*"id":"(\w+)"/.exec(String(payload)) ?? [];
        if (!id || !String(payload).includes(address)) return;
        sent++;
        if (known.add(id).size === MEMBERS) resolve();
      }),
    );
  });
  await signIn(page, reader);
  await isWhole;
  // The listener still counts during this wait, so repeated entries that arrive after the last new
  // one are part of the result.
  await page.waitForTimeout(SETTLED_MS);
  await page.context().close();
  return sent;
}
