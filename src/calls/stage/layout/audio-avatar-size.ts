export type AudioAvatarSize = 'xl' | 'lg' | 'md' | 'sm' | 'xs';

/** `theater`: the call fills the window. `wide`: the window is wide enough for the lists beside the call. */
export function audioAvatarSize(count: number, theater: boolean, wide: boolean): AudioAvatarSize {
  if (theater) return count <= 4 ? 'xl' : count <= 9 ? 'lg' : 'md';
  if (wide) return count <= 6 ? 'lg' : 'md';
  return count <= 2 ? 'md' : count <= 4 ? 'sm' : 'xs';
}
