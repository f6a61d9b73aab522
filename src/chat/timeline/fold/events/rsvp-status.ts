import type { RsvpStatus } from '../types.ts';

export const parseRsvpStatus = (text: string | undefined): RsvpStatus | undefined =>
  text === 'accepted' || text === 'declined' || text === 'tentative' ? text : undefined;
