import { useContext } from 'react';
import { MuteListContext, type MuteListState } from '#src/core/profiles/mute-list-context.ts';

/** The users that the signed-in account blocks. */
export const useMuteList = (): MuteListState => useContext(MuteListContext);
