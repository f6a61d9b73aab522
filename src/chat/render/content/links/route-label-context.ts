import { createContext } from 'react';

/** What places inside the program are called, by their path. Pages that know some fill it. */
export const RouteLabelContext = createContext<ReadonlyMap<string, string>>(new Map());

const MAX_SEGMENT = 16;
const SHORT_SEGMENT = 10;

/** A path with its long ids cut off. */
export const shortRoutePathLabel = (path: string): string =>
  barePath(path)
    .split('/')
    .map((segment) => (segment.length > MAX_SEGMENT ? `${segment.slice(0, SHORT_SEGMENT)}…` : segment))
    .join('/') || path;

export const barePath = (path: string): string => path.split(/[?#]/, 1)[0] ?? '';
