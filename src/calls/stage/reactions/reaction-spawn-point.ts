export interface SpawnPoint {
  readonly x: number;
  readonly y: number;
  /** How far the reaction rises, in pixels. */
  readonly rise: number;
}

const MAX_JITTER = 70;

/** Where a reaction starts to rise: near the middle of the lower edge, and never outside. */
export function reactionSpawnPoint({ width, height }: { width: number; height: number }, nonce: string): SpawnPoint {
  if (width <= 0 || height <= 0) return { x: 0, y: 0, rise: 160 };
  const y = height - 24;
  const rise = Math.min(Math.max(height * 0.7, 160), 420, Math.max(y - 8, 0));
  const margin = Math.min(72, width / 2);
  const x = Math.min(Math.max(width / 2 + reactionJitter(nonce), margin), width - margin);
  return { x, y, rise };
}

/** A number from -70 to 70, the same on all devices. */
export function reactionJitter(nonce: string): number {
  let hash = 0;
  for (let at = 0; at < nonce.length; at++) hash = (Math.imul(hash, 31) + nonce.charCodeAt(at)) | 0;
  const span = 2 * MAX_JITTER + 1;
  return (((hash % span) + span) % span) - MAX_JITTER;
}
