import type { DialogInput } from './use-dialogs.ts';

/** What somebody has changed in a form that began with `before`. All else stays as others have it by now. */
export const changedFields = (before: DialogInput, input: DialogInput): DialogInput =>
  Object.fromEntries(
    Object.entries(input).filter(([name, value]) => !isAlike(value, before[name as keyof DialogInput])),
  );

const isAlike = (a: unknown, b: unknown): boolean => JSON.stringify(a ?? null) === JSON.stringify(b ?? null);
