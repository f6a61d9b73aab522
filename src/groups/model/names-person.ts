import type { Rumor } from '#src/core/contracts/events.ts';

export const namesPerson = ({ tags }: Pick<Rumor, 'tags'>, pubkey: string): boolean =>
  tags.some(([name, key]) => name === 'p' && key === pubkey);
