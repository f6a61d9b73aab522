import { createContext, useContext } from 'react';

/** The element into which menus, dialogs and tooltips render; the document's body without a provider. */
export const PortalContainerContext = createContext<HTMLElement | null>(null);

/** True inside a dialog. Tooltips are then placed above the dialog. */
export const InsideDialogContext = createContext(false);

export const usePortalContainer = (): HTMLElement | null => useContext(PortalContainerContext);
