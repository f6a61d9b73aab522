// A new key leaves in parts, each with the copies of some members. A try that was cut short is gone on with: its parts stay,
// and whoever lacks a copy gets it in one that never came.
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
  /** Where others look for it. */
  readonly streamKey: StreamKey;
  /** For those who are in no part yet. */
  readonly copies: readonly RekeyBlob[];
  /** What this account has announced of the same key before. */
  readonly begun: RekeyRotation | undefined;
  readonly ms: number;
  readonly authority: EditionAuthority | undefined;
  readonly severed?: boolean;
  /** How many bytes a part may have. */
  readonly budget: number;
  /** What the person reads when no relay takes a part. */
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
  // The first part has the account's own copy. With it any of its devices can finish what this one has begun.
  const firstCount = begun ? 0 : 1;
  // Parts that never came are filled last: whoever finds no copy in a whole announcement was left out.
  const newCount = Math.max(firstCount, rumors.length - missing.length);
  for (const some of [rumors.slice(0, firstCount), rumors.slice(firstCount, newCount), rumors.slice(newCount)]) {
    await mapAbreast(some, SENT_ABREAST, send);
  }
}

const missingParts = ({ chunkCount, chunks }: RekeyRotation): number[] =>
  Array.from({ length: chunkCount }, (_, index) => index + 1).filter((part) => !chunks.has(part));
