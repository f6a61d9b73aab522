// The identities of people nearby. They have no profile, only a name that anyone can choose. The end of the radio's id
// distinguishes people with the same name.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { rgbToHex } from '#src/shell/theme/colors.ts';
import type { DisplayIdentity } from '#src/chat/timeline/message/types.ts';

export type MeshIdentity = DisplayIdentity & Required<Pick<DisplayIdentity, 'color' | 'suffix'>>;

/** A name, "#" and the end of a radio's id. */
export const MESH_MENTION_PATTERN = /@([\p{L}\p{Nd}_.-]+)#([0-9a-f]{4})/giu;

const OWN_COLOR = '#ff9500';

/** `flagged` marks the user's own identity. */
export function meshIdentity(peerID: string, nickname = '', flagged = false): MeshIdentity {
  return {
    name: visibleName(nickname) || anonymousName(peerID),
    color: flagged ? OWN_COLOR : peerColor(peerID),
    suffix: meshNameSuffix(peerID),
    ...(flagged && { isReader: true }),
  };
}

export const anonymousName = (peerID: string): string => `anon${peerID.slice(0, 4).toLowerCase()}`;
export const meshNameSuffix = (peerID: string): string => peerID.slice(-4).toLowerCase();

export const formatMeshMention = ({ name, suffix }: MeshIdentity): string => `@${name}#${suffix}`;

/** Whether the text mentions the peer, under any name. */
export const mentionsMeshName = (text: string, peerID: string | null): boolean =>
  peerID !== null &&
  Array.from(text.matchAll(MESH_MENTION_PATTERN)).some(
    ([, , suffix]) => suffix?.toLowerCase() === meshNameSuffix(peerID),
  );

/** The account's name for people nearby, if the user isn't incognito. */
export function profileNickname(pubkey: Pubkey, metadata: ProfileMetadata | undefined): string {
  return metadata?.display_name?.trim() || metadata?.name?.trim() || `sarvik-${pubkey.slice(0, 8)}`;
}

/** All apps on this mesh compute the same colour. */
function peerColor(peerID: string): string {
  let hash = 5381n;
  for (const byte of new TextEncoder().encode(`noise:${peerID.toLowerCase()}`)) {
    hash = BigInt.asUintN(64, hash * 33n + BigInt(byte));
  }
  const hue = Number(hash % 360n) / 360;
  // Orange is reserved for the user.
  return hexOfHue(Math.abs(hue - 30 / 360) < 0.05 ? (hue + 0.12) % 1 : hue);
}

/** With half of the saturation, and slightly darker. */
function hexOfHue(hue: number): string {
  const [chroma, least] = [0.425, 0.425];
  const sector = hue * 6;
  const second = chroma * (1 - Math.abs((sector % 2) - 1));
  const channels = [
    [chroma, second, 0],
    [second, chroma, 0],
    [0, chroma, second],
    [0, second, chroma],
    [second, 0, chroma],
    [chroma, 0, second],
  ][Math.floor(sector)]!;
  const [red = 0, green = 0, blue = 0] = channels.map((part) => Math.round((part + least) * 255));
  return rgbToHex(red, green, blue);
}
