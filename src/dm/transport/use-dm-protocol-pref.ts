import type { AppConfig } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';

export type DmProtocolPref = AppConfig['dmProtocol'][string];

/** The kind of messages that the user wants to send to a peer. Synchronised between the account's devices. */
export function useDmProtocolPref(peer: string | undefined) {
  const { updateConfig } = useAppContext();
  const room = dmReadKey(peer ?? '');
  return {
    pref: useSetting('dmProtocol')[room] ?? 'auto',
    setPref(pref: DmProtocolPref): void {
      if (!peer) return;
      updateConfig((config) => {
        const { [room]: _, ...others } = config.dmProtocol;
        return { ...config, dmProtocol: pref === 'auto' ? others : { ...others, [room]: pref } };
      });
    },
  };
}
