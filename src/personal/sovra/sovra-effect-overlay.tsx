import { useEffect, useState, type CSSProperties } from 'react';
import { useHideFlair, useReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import type { SovraLook } from './membership.ts';
import { SOVRA_EFFECT_EMOJI } from './looks.ts';
import './sovra-effect.css';

const SOVRA_EFFECT_REPLAY_MS = 3_200;

const SOVRA_EFFECT_PARTICLES = Array.from(
  { length: 14 },
  (_, index) =>
    ({
      left: `${((37 * index + 7) % 92) + 2}%`,
      top: `${55 + ((53 * index) % 40)}%`,
      fontSize: `${0.8 + ((7 * index) % 5) * 0.15}rem`,
      animationDelay: `${(113 * index) % 900}ms`,
      '--rise': `${-60 - ((29 * index) % 90)}px`,
    }) as CSSProperties,
);

export interface SovraEffectOverlayProps {
  readonly effect: SovraLook['effect'];
  /** For previews: repeats the effect, and shows it even if the user hides those of others. */
  readonly loop?: boolean;
}

/** Plays when a member's profile opens. Covers its positioned parent. */
export function SovraEffectOverlay({ effect, loop = false }: SovraEffectOverlayProps) {
  const isStill = useReducedMotion();
  const isHidden = useHideFlair() && !loop;
  const [played, setPlayed] = useState(0);
  const isShown = effect !== undefined && !isStill && !isHidden;
  useEffect(() => {
    if (!loop || !isShown) return undefined;
    const timer = setInterval(() => setPlayed((count) => count + 1), SOVRA_EFFECT_REPLAY_MS);
    return () => clearInterval(timer);
  }, [loop, isShown]);
  if (!isShown) return null;
  return (
    <span key={played} aria-hidden className="pointer-events-none absolute inset-0 z-10 overflow-hidden">
      {SOVRA_EFFECT_PARTICLES.map((place, index) => (
        <span key={index} className="sovra-particle" style={place}>
          {SOVRA_EFFECT_EMOJI[effect]}
        </span>
      ))}
    </span>
  );
}
