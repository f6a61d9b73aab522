// What the settings page tells the panes that it shows.
import { createContext } from 'react';
import type { SettingsPaneId } from './settings-targets.ts';

export interface SettingsNav {
  /** Leads from one pane to another. */
  readonly open: (pane: SettingsPaneId) => void;
  /** Whether there is such a pane for this person on this device. */
  readonly has: (pane: SettingsPaneId) => boolean;
}

export const SettingsNavContext = createContext<SettingsNav>({ open: () => {}, has: () => true });

/**
 * True while all panes are drawn at once for a search. Then a pane shows also what it hides behind switches, and reads
 * nothing that takes long.
 */
export const SettingsSearchContext = createContext(false);

/** The title of the pane around a section, by which the search finds it too. */
export const SettingsTitleContext = createContext('');
