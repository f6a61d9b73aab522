import { MAX_DEPTH } from './strict-json.ts';

/** Whether a value can be serialised again: engines parse JSON with unlimited nesting, but fail to copy it. */
export const isShallow = (value: unknown, depth = MAX_DEPTH): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (depth > 0 && Object.values(value).every((member) => isShallow(member, depth - 1)));
