// The free membership. It is part of the member's public profile, so anyone who reads that can show it.
import { isRecord } from '#src/core/shapes.ts';

/** Key in the JSON of the profile. */
export const SOVRA_METADATA_KEY = 'sarvik_sovra';

/** In the order in which they are offered. `styles/flair.css` defines their looks. */
export const SOVRA_NAME_GRADIENTS = ['aurora', 'sunset', 'gold', 'toxic', 'candy'] as const;
export const SOVRA_FRAME_COLORS = ['glow', 'gold', 'ice', 'toxic', 'void'] as const;
export const SOVRA_EFFECTS = ['sparkles', 'hearts', 'stars', 'bubbles'] as const;

/** What a member has chosen. */
export interface SovraLook {
  readonly name?: (typeof SOVRA_NAME_GRADIENTS)[number] | undefined;
  readonly frame?: (typeof SOVRA_FRAME_COLORS)[number] | undefined;
  readonly effect?: (typeof SOVRA_EFFECTS)[number] | undefined;
}

export interface SovraMembership extends SovraLook {
  /** In seconds; 0 if the profile doesn't say. */
  readonly since: number;
  /** Present only if the badge is hidden. */
  readonly badge?: false;
}

export type ProfileContent = Readonly<Record<string, unknown>>;

export function parseSovraMembership(metadata: ProfileContent | undefined): SovraMembership | undefined {
  const stored = metadata?.[SOVRA_METADATA_KEY];
  if (!isRecord(stored)) return undefined;
  const { badge, effect, frame, name, since } = stored;
  return {
    since: Number.isFinite(since) ? (since as number) : 0,
    ...(badge === false && { badge }),
    name: SOVRA_NAME_GRADIENTS.find((each) => each === name),
    frame: SOVRA_FRAME_COLORS.find((each) => each === frame),
    effect: SOVRA_EFFECTS.find((each) => each === effect),
  };
}

/** Attributes for the colours of a name. The colours move all the time, or only twice where there are many names. */
export const sovraNameStyle = (name: SovraLook['name'], shimmers?: 'always' | 'twice') =>
  name && { 'data-sovra-name': name, 'data-shimmers': shimmers };

/**
 * Attributes for the glow of a picture. Set them on the element around it, so that the glow follows the picture's
 * shape.
 */
export const sovraFrameStyle = (frame: SovraLook['frame']) => frame && { 'data-sovra-frame': frame };
