/** A part of the watch list that loads on its own. */
export type PushPlane = 'groups' | 'dm' | 'tavrine';

const PLANES = [
  ['sarvik-groups', 'groups'],
  ['sarvik-dm', 'dm'],
  ['sarvik-t2', 'tavrine'],
] as const satisfies readonly (readonly [start: string, plane: PushPlane])[];

export const pushWatchPlane = (id: string): PushPlane | undefined =>
  PLANES.find(([start]) => id.startsWith(start))?.[1];
