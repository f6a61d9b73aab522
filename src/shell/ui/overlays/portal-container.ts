import { createContext, useContext } from 'react';

/** Where menus, dialogs and tooltips of a part of the screen are drawn; the document body without a provider. */
export const PortalContainerContext = createContext<HTMLElement | null>(null);

/** True inside a dialog: tooltips then stand above it instead of behind. */
export const InsideDialogContext = createContext(false);

export const usePortalContainer = (): HTMLElement | null => useContext(PortalContainerContext);
