import { LauncherShortcuts } from '#src/layout/launcher-shortcuts.ts';
import { ServiceList } from './service-list.tsx';

/** Services that only the Android app needs. */
export const AndroidServices = () => <ServiceList services={[LauncherShortcuts]} />;
