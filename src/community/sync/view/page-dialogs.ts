// What the page of a community can ask its member, from wherever it is asked for.
import { createContext, useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';

export interface MembersDialog {
  readonly targets: readonly Pubkey[];
  /** Were chosen too, but stand too high. */
  readonly ineligible?: readonly Pubkey[];
  readonly onDone?: () => void;
}

export interface PersonDialog {
  readonly pubkey: Pubkey;
}

export type PageDialog =
  | ({ readonly kind: 'ban' | 'kick' } & MembersDialog)
  | ({ readonly kind: 'nickname' | 'timeout' } & PersonDialog)
  | { readonly kind: 'rotateKeys' };

/** Opens it over the page. Outside a community nothing opens. */
export const PageDialogContext = createContext<(dialog: PageDialog) => void>(() => {});

export const useOpenPageDialog = (): ((dialog: PageDialog) => void) => useContext(PageDialogContext);
