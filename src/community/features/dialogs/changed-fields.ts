import type { DialogInput } from './use-dialogs.ts';

/** Only the fields that differ from `before`, so that others' changes to the remaining fields are kept. */
export const changedFields = (before: DialogInput, input: DialogInput): DialogInput =>
  Object.fromEntries(
    Object.entries(input).filter(([name, value]) => !isAlike(value, before[name as keyof DialogInput])),
  );

const isAlike = (a: unknown, b: unknown): boolean => JSON.stringify(a ?? null) === JSON.stringify(b ?? null);
