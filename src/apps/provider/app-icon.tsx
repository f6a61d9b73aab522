import { Blocks, Clapperboard } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { MiniApp } from '#src/chat/timeline/room/apps-context.ts';

const MESSAGES = messageDescriptorMap({
  watchTogether: { id: 'appsProvider.watchTogether', defaultMessage: 'Watch together' },
  webxdcApp: { id: 'appsProvider.webxdcApp', defaultMessage: 'Webxdc app' },
});

export const AppIcon = ({ app }: { readonly app: MiniApp }) =>
  app.type === 'youtube' ? <Clapperboard aria-hidden /> : <Blocks aria-hidden />;

export const appName = (app: MiniApp): string =>
  app.type === 'youtube' ? translate(MESSAGES.watchTogether) : app.name || translate(MESSAGES.webxdcApp);
