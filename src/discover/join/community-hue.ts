/** The community's colour, which is always the same and needs no images. */
export function communityHue(communityId: string): number {
  let hash = 5381;
  for (let at = 0; at < communityId.length; at++) hash = (Math.imul(hash, 33) + communityId.charCodeAt(at)) >>> 0;
  return hash % 360;
}

/** For communities without an image. */
export const communityGradient = (hue: number): string =>
  `linear-gradient(135deg, hsl(${hue} 70% 52% / 0.42) 0%, hsl(${(hue + 48) % 360} 72% 46% / 0.16) 55%, hsl(${(hue + 96) % 360} 70% 40% / 0.06) 100%)`;
