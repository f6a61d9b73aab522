import { Volume2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import {
  isNativeCallAvailable,
  nativeCall,
  onNativeCallEvent,
  type AudioRoute,
  type AudioRouteState,
} from '#src/core/native/ongoing-call.ts';
import type { AppIntl } from '#src/i18n/app-intl.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { ChoiceItem } from './device-section.tsx';
import { MenuSection } from './menu-section.tsx';

const TEXTS = messageDescriptorMap({
  output: { id: 'voiceBar.output', defaultMessage: 'Output' },
  failed: { id: 'voiceBar.switchOutputFailed', defaultMessage: "Couldn't switch output" },
  failedDescription: {
    id: 'voiceBar.switchOutputFailedDescription',
    defaultMessage: '{route} is no longer available.',
  },
});
const NAMES = messageDescriptorMap({
  bluetooth: { id: 'callRoutes.bluetooth', defaultMessage: 'Bluetooth' },
  usb: { id: 'callRoutes.usb', defaultMessage: 'USB audio' },
  wired: { id: 'callRoutes.wired', defaultMessage: 'Wired headset' },
  speaker: { id: 'callRoutes.speaker', defaultMessage: 'Speaker' },
  earpiece: { id: 'callRoutes.earpiece', defaultMessage: 'Phone earpiece' },
  other: { id: 'callRoutes.audioDevice', defaultMessage: 'Audio device' },
});

/** Selects where Android plays the call. Android chooses the matching microphone itself. */
export function RouteSection() {
  const { formatMessage } = useAppIntl();
  const { supported, routes, active, select } = useAudioRoutes();
  if (!supported || routes.length === 0) return null;
  const choose = async ({ id }: AudioRoute, route: string) => {
    if (await select(id)) return;
    toast({
      title: formatMessage(TEXTS.failed),
      description: formatMessage(TEXTS.failedDescription, { route }),
      variant: 'destructive',
    });
  };
  return (
    <MenuSection role="radiogroup" label={formatMessage(TEXTS.output)} icon={<Volume2 aria-hidden />}>
      {routes.map((route) => {
        const label = routeLabel(route, formatMessage);
        return (
          <ChoiceItem
            key={route.id}
            group="route"
            isChosen={route.id === active}
            onSelect={() => void choose(route, label)}
          >
            {label}
          </ChoiceItem>
        );
      })}
    </MenuSection>
  );
}

/** Only devices that can be plugged in or paired have a name that says more than their type. */
function routeLabel({ type, name }: AudioRoute, formatMessage: AppIntl['formatMessage']): string {
  if (type === 'wired' || type === 'speaker' || type === 'earpiece') return formatMessage(NAMES[type]);
  return name.trim() || formatMessage(type === 'bluetooth' || type === 'usb' ? NAMES[type] : NAMES.other);
}

const NO_ROUTES: AudioRouteState = { supported: false, routes: [], active: null };

function useAudioRoutes() {
  const [state, setState] = useState(NO_ROUTES);
  useEffect(() => {
    if (!isNativeCallAvailable()) return undefined;
    let isWanted = true;
    // If there is no answer, the menu offers no choice.
    nativeCall.listRoutes().then(
      (routes) => isWanted && setState(routes),
      () => {},
    );
    const stop = onNativeCallEvent('routesChanged', setState);
    return () => {
      isWanted = false;
      stop();
    };
  }, []);
  const select = async (id: string): Promise<boolean> => {
    try {
      const { ok } = await nativeCall.selectRoute({ id });
      if (ok) setState(await nativeCall.listRoutes());
      return ok;
    } catch {
      return false;
    }
  };
  return { ...state, select };
}
