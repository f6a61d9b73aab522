import { createContext } from 'react';

/** Finds the channel that a hashtag names, and gives the way there. Pages with channels fill it. */
export interface ChannelNames {
  resolveChannelByName(name: string): (() => void) | undefined;
}

export const ChannelNameContext = createContext<ChannelNames | undefined>(undefined);
