import { storedFields } from '../edit/profile-fields.ts';

/** The labels and values that a profile shows, without invalid entries. */
export const shownFields = (content: string): readonly (readonly [label: string, value: string])[] =>
  storedFields(content).flatMap((entry) => {
    const [label, value] = Array.isArray(entry) ? (entry as unknown[]) : [];
    return typeof label === 'string' && typeof value === 'string' && value ? [[label, value] as const] : [];
  });
