import { createContext } from 'react';

/** Finds the channel that a hashtag names and returns a function that opens it. Provided by pages with channels. */
export interface ChannelNames {
  resolveChannelByName(name: string): (() => void) | undefined;
}

export const ChannelNameContext = createContext<ChannelNames | undefined>(undefined);
