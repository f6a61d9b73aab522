import type { QueryClient } from '@tanstack/react-query';
import { createContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

export type RemoveFromDevice = (
  viewer: Pubkey,
  message: TimelineMessage,
  options: { readonly queryClient: QueryClient },
) => Promise<void>;

/** Deletes a message from all stores of this device. The layout, which knows all of them, provides the function. */
export const RemoveFromDeviceContext = createContext<RemoveFromDevice | undefined>(undefined);
