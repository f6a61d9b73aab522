export type AudioAvatarSize = 'xl' | 'lg' | 'md' | 'sm' | 'xs';

/** `theater`: over the whole window. `wide`: beside the lists of a wide window. */
export function audioAvatarSize(count: number, theater: boolean, wide: boolean): AudioAvatarSize {
  if (theater) return count <= 4 ? 'xl' : count <= 9 ? 'lg' : 'md';
  if (wide) return count <= 6 ? 'lg' : 'md';
  return count <= 2 ? 'md' : count <= 4 ? 'sm' : 'xs';
}
