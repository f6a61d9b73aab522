import { LauncherShortcuts } from '#src/layout/launcher-shortcuts.ts';
import { ServiceList } from './service-list.tsx';

/** What only the Android app has. */
export const AndroidServices = () => <ServiceList services={[LauncherShortcuts]} />;
