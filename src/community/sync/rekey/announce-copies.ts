// Announces a new key in several parts, each with copies for some members. An interrupted announcement is continued:
// existing parts are kept, and members without a copy get one in a missing or new part.
import { collectInSlices, mapAbreast } from '#src/core/relay/in-slices.ts';
import type { RekeyBlob } from '#src/community/protocol/blobs/rekey-content.ts';
import type { RekeyRotation } from '#src/community/protocol/blobs/rekey-rotation.ts';
import { rekeyRumors, type RekeyStep } from '#src/community/protocol/blobs/rekey-rumor.ts';
import type { Community, EditionAuthority, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { announcePart } from './announce-part.ts';
import { keepOwnAnnouncement } from './kept-announcements.ts';
import type { KeyAccess } from './types.ts';

const SENT_ABREAST = 8;

export interface KeyAnnouncement {
  readonly step: RekeyStep;
  /** The stream in which members look for it. */
  readonly streamKey: StreamKey;
  /** Copies for members who aren't in any existing part. */
  readonly copies: readonly RekeyBlob[];
  /** The existing parts by this account for the same key. */
  readonly begun: RekeyRotation | undefined;
  readonly ms: number;
  readonly authority: EditionAuthority | undefined;
  readonly severed?: boolean;
  /** Maximum size of a part in bytes. */
  readonly budget: number;
  /** Error message for when no relay accepts a part. */
  readonly failure: string;
}

export async function announceCopies(
  access: Pick<KeyAccess, 'pool' | 'user'>,
  community: Pick<Community, 'idHex' | 'relays'>,
  { authority, begun, budget, copies, failure, ms, severed = false, step, streamKey }: KeyAnnouncement,
  onProgress: (done: number, total: number) => void = () => {},
): Promise<void> {
  const { chunkCount: startAfter = 0 } = begun ?? {};
  const missing = begun ? missingParts(begun) : [];
  if (begun && copies.length + missing.length === 0 && begun.severed === severed) return;
  const options = { budget, missing, severed, startAfter };
  const rumors = await collectInSlices(rekeyRumors(access.user.pubkey, step, copies, ms, authority, options));
  let done = 0;
  const send = async (rumor: StreamRumor) => {
    await keepOwnAnnouncement(community.idHex, await announcePart(access, community, rumor, streamKey, failure));
    onProgress(++done, rumors.length);
  };
  // The first part contains the account's own copy, so that any of its devices can complete the announcement.
  const firstCount = begun ? 0 : 1;
  // Missing parts are filled last, because members who find no copy in a complete announcement count as left out.
  const newCount = Math.max(firstCount, rumors.length - missing.length);
  for (const some of [rumors.slice(0, firstCount), rumors.slice(firstCount, newCount), rumors.slice(newCount)]) {
    await mapAbreast(some, SENT_ABREAST, send);
  }
}

const missingParts = ({ chunkCount, chunks }: RekeyRotation): number[] =>
  Array.from({ length: chunkCount }, (_, index) => index + 1).filter((part) => !chunks.has(part));
