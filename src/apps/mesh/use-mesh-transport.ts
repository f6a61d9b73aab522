import { useSyncExternalStore } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { meshRadio, type MeshState } from './mesh-radio.ts';

export interface MeshTransportValue {
  /** The public messages from everyone in range. */
  readonly transport: TimelineTransport;
  readonly mesh: MeshState;
  readonly setEnabled: (isOn: boolean) => void;
  readonly setIncognito: (isOn: boolean) => void;
}

/** The people nearby and their messages. `MeshProvider` runs the radio; use `meshRadio` to send. */
export function useMeshTransport(): MeshTransportValue {
  const { updateConfig } = useAppContext();
  const mesh = useSyncExternalStore(meshRadio.subscribe, meshRadio.read);
  const { messages, probing, started } = mesh;
  // The radio is updated immediately, because the next message must not contain a name that was just hidden.
  return {
    transport: { messages, isLoading: probing, canWrite: started, canModerate: false },
    mesh,
    setEnabled(enabled) {
      meshRadio.want({ enabled });
      updateConfig((config) => ({ ...config, meshEnabled: enabled }));
    },
    setIncognito(incognito) {
      meshRadio.want({ incognito });
      updateConfig((config) => ({ ...config, meshIncognito: incognito }));
    },
  };
}
