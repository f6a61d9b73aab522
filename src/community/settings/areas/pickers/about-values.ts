import { AREAS_MESSAGES } from '../areas-messages.ts';

export const GENDER_NAMES = { m: AREAS_MESSAGES.male, f: AREAS_MESSAGES.female } as const;

export const ageLabel = (band: string): string => band.replace('-', '–');
