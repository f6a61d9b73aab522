// Contexts that the settings page provides for its panes.
import { createContext } from 'react';
import type { SettingsPaneId } from './settings-targets.ts';

export interface SettingsNav {
  /** Opens another pane. */
  readonly open: (pane: SettingsPaneId) => void;
  /** Whether the pane is available to this user on this device. */
  readonly has: (pane: SettingsPaneId) => boolean;
}

export const SettingsNavContext = createContext<SettingsNav>({ open: () => {}, has: () => true });

/**
 * True while all panes are mounted for a search. Panes then also show rows that are hidden by switches, and skip slow
 * reads.
 */
export const SettingsSearchContext = createContext(false);

/** The title of the pane that contains a section, so that a search for the title finds it. */
export const SettingsTitleContext = createContext('');
