// Everything that keeps the account's settings the same on all its devices. It runs once the first page has settled.
import { LiveSettings } from './live/live-settings.tsx';
import { NotificationSettingsPresence } from './live/notification-settings-presence.ts';
import { type FrequentReactionList, FrequentReactionsSync } from './sync/frequent-reactions-sync.tsx';
import { ReadStateSync } from './sync/read-state-sync.tsx';

export const SettingsServices = ({ frequentReactions }: { readonly frequentReactions: FrequentReactionList }) => (
  <>
    <LiveSettings />
    <ReadStateSync />
    <FrequentReactionsSync list={frequentReactions} />
    <NotificationSettingsPresence />
  </>
);
