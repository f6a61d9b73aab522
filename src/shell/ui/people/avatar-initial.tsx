'use no memo';

import type { CSSProperties, ReactNode } from 'react';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { isAnonymousName } from './display-name.ts';
import { useKnownProfile } from './people-context.ts';

export interface AvatarInitialProps {
  readonly name: string;
  readonly pubkey?: string | undefined;
}

/** The content of an `AvatarFallback`: the first letter of the name, or an icon for people without one. */
export function AvatarInitial({ name, pubkey }: AvatarInitialProps) {
  const { pending } = useKnownProfile(pubkey);
  if (pending && isAnonymousName(name)) return <span aria-hidden className="skeleton size-full rounded-none" />;
  return <KnownInitial name={name} pubkey={pubkey} />;
}

/** The same for callers that have the profile already. */
export function KnownInitial({ name, pubkey }: AvatarInitialProps): ReactNode {
  const content = isAnonymousName(name) ? <IncognitoGlyph /> : initialOf(name);
  const hue = pubkeyHue(pubkey);
  if (hue === undefined) return content;
  const tint = { '--tint': `hsl(${hue} 70% 60%)`, backgroundColor: `hsl(${hue} 70% 55% / 0.28)` } as CSSProperties;
  return (
    <span className="tinted grid size-full place-items-center" style={tint}>
      {content}
    </span>
  );
}

export const initialOf = (name: string): string => (Array.from(name.trim())[0] ?? '?').toUpperCase();

/**
 * A hue derived from the public key, so that a person has the same colour everywhere; `undefined` for an invalid key.
 */
export const pubkeyHue = (pubkey: string | undefined): number | undefined =>
  isHex64(pubkey) ? Number.parseInt(pubkey.slice(0, 4), 16) % 360 : undefined;

/** A hat and glasses. */
const IncognitoGlyph = () => (
  <svg aria-hidden viewBox="0 0 24 24" className="size-full" fill="none" stroke="currentColor" strokeWidth={1.4}>
    <g transform="translate(12 12) scale(1.15) translate(-12 -12)">
      <path fill="currentColor" stroke="none" d="M8 10.5 9 6.2Q9.2 5.5 10 5.7L12 6.2 14 5.7Q14.8 5.5 15 6.2L16 10.5Z" />
      <rect fill="currentColor" stroke="none" x="5.5" y="10.9" width="13" height="1.3" rx="0.65" />
      <circle cx="9.3" cy="15.6" r="2" />
      <circle cx="14.7" cy="15.6" r="2" />
      <path d="M11.3 15.3Q12 14.9 12.7 15.3" />
    </g>
  </svg>
);
