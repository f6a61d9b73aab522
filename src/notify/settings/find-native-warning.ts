import type { NativeChannel, NativeHealth } from './native-notifications.ts';

const HIGH_IMPORTANCE = 4;

/** By priority: only the first that applies is shown. */
export const NATIVE_WARNINGS = [
  'appBlocked',
  'messagesBlocked',
  'messagesQuiet',
  'serviceBlocked',
  'stopped',
  'staleConfig',
  'disconnected',
  'signerUnavailable',
  'callsBlocked',
  'callsQuiet',
  'relayAuth',
] as const;

export interface NativeTrouble {
  readonly warning: (typeof NATIVE_WARNINGS)[number];
  /** The pages of Android's settings that help: the app's own, or those of its notification channels. */
  readonly mendedIn: readonly ('app' | NativeChannel)[];
}

/**
 * Finds what prevents Android's notifications; undefined if all is well. `isOn`: whether the user has turned them on.
 */
export function findNativeTrouble(health: NativeHealth, isOn: boolean): NativeTrouble | undefined {
  const {
    callChannelImportance: calls,
    messageChannelImportance: messages,
    serviceChannelImportance: service,
  } = health;
  const isQuiet = (importance: number) => importance > 0 && importance < HIGH_IMPORTANCE;
  const isRunning = health.configEnabled && health.serviceRunning;
  const holds: Readonly<Record<NativeTrouble['warning'], boolean>> = {
    appBlocked: !health.postNotificationsGranted || !health.notificationsEnabled,
    messagesBlocked: messages === 0,
    messagesQuiet: isQuiet(messages),
    serviceBlocked: service === 0,
    stopped: isOn && !isRunning,
    staleConfig: isOn && health.serviceRunning && health.loadedConfigRevision !== health.configRevision,
    disconnected: isOn && health.socketTotalCount > 0 && health.socketOpenCount === 0,
    signerUnavailable: isOn && health.signerStatus === 'unavailable',
    callsBlocked: calls === 0,
    callsQuiet: isQuiet(calls),
    relayAuth: ['rejected', 'failed'].includes(health.authStatus),
  };
  const warning = NATIVE_WARNINGS.find((name) => holds[name]);
  if (!warning) return undefined;
  const mendedIn: NativeTrouble['mendedIn'] = [
    ...(holds.appBlocked
      ? (['app'] as const)
      : holds.messagesBlocked || holds.messagesQuiet
        ? (['messages'] as const)
        : []),
    ...(holds.callsBlocked || holds.callsQuiet ? (['calls'] as const) : []),
    ...(holds.serviceBlocked ? (['service'] as const) : []),
  ];
  return { warning, mendedIn };
}
