import type { QueryClient } from '@tanstack/react-query';
import { createContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export type RemoveFromDevice = (
  viewer: Pubkey,
  message: TimelineMessage,
  options: { readonly queryClient: QueryClient },
) => Promise<void>;

/** Takes a message out of every place of this device that keeps one. The layout, which knows them all, fills it. */
export const RemoveFromDeviceContext = createContext<RemoveFromDevice | undefined>(undefined);
