import { Room, RoomEvent } from 'livekit-client';
import { useSyncExternalStore, type ReactNode } from 'react';
import { Check } from 'lucide-react';
import { deviceLabel, setPreferredDevice } from '#src/core/voice-preferences.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { menuRowClass } from '#src/shell/ui/menus/menu-look.ts';
import { useMediaRoom } from '../../rooms/room-state.ts';
import { useDeviceQuery } from '../use-device-query.ts';
import { MenuSection } from './menu-section.tsx';

const TEXTS = messageDescriptorMap({
  numbered: { id: 'voiceBar.deviceNumbered', defaultMessage: '{label} {number}' },
  blocked: {
    id: 'voiceBar.deviceAccessBlocked',
    defaultMessage: 'Allow microphone access in browser settings.',
  },
  none: { id: 'voiceBar.noDevices', defaultMessage: 'No devices available' },
  bySystem: { id: 'voiceBar.systemAudio', defaultMessage: 'Selected by system' },
});

export interface DeviceMenuSectionProps {
  readonly kind: MediaDeviceKind;
  readonly label: string;
  readonly icon: ReactNode;
}

/** Lists the microphones, speakers or cameras of this device, and marks the one that the call uses. */
export function DeviceMenuSection({ kind, label, icon }: DeviceMenuSectionProps) {
  const { formatMessage } = useAppIntl();
  const room = useMediaRoom();
  const activeId = useActiveDevice(room, kind);
  const { data } = useDeviceQuery(kind, () => listDevices(kind));
  if (kind === 'videoinput' && !data?.devices.length) return null;
  if (!data) return <MenuSection {...{ label, icon }} />;
  const { devices, isBlocked } = data;
  const isBySystem = kind !== 'videoinput' && devices.length === 1 && isDefault(devices[0]?.deviceId);
  const choose = (id: string) => {
    // Microphone and speaker follow the stored choice. A camera that is on doesn't, so it is switched here.
    if (kind === 'videoinput') {
      room.switchActiveDevice(kind, id).catch((error: unknown) => console.warn('failed to switch the camera', error));
    }
    setPreferredDevice(kind, id);
  };
  const note = isBlocked ? TEXTS.blocked : devices.length === 0 ? TEXTS.none : TEXTS.bySystem;
  return (
    <MenuSection role="radiogroup" {...{ label, icon }}>
      {devices.map((device, index) => (
        <ChoiceItem
          key={device.deviceId}
          group={kind}
          isChosen={device.deviceId === activeId}
          disabled={isBySystem}
          onSelect={() => choose(device.deviceId)}
        >
          {deviceLabel(device, formatMessage(TEXTS.numbered, { label, number: index + 1 }))}
        </ChoiceItem>
      ))}
      {(isBySystem || devices.length === 0) && <Note>{formatMessage(note)}</Note>}
    </MenuSection>
  );
}

/** A device that the user can't choose. */
export const SystemDeviceSection = (props: Omit<DeviceMenuSectionProps, 'kind'>) => (
  <MenuSection {...props}>
    <Note>{useAppIntl().formatMessage(TEXTS.bySystem)}</Note>
  </MenuSection>
);

const Note = ({ children }: { readonly children: ReactNode }) => (
  <p className="px-2 py-1 text-sm text-muted-foreground">{children}</p>
);

interface ChoiceItemProps {
  /** The same for all options of a group. */
  readonly group: string;
  readonly isChosen: boolean;
  readonly disabled?: boolean;
  readonly onSelect: () => void;
  readonly children: ReactNode;
}

export const ChoiceItem = ({ group, isChosen, disabled, onSelect, children }: ChoiceItemProps) => (
  <label
    data-disabled={disabled}
    className={menuRowClass(
      {},
      'relative hover:bg-wash-2 has-focus-visible:outline-2 has-focus-visible:-outline-offset-2',
    )}
  >
    <input
      type="radio"
      name={group}
      className="absolute inset-0 size-full cursor-[inherit] opacity-0"
      checked={isChosen}
      disabled={disabled}
      onChange={onSelect}
    />
    <span className="min-w-0 flex-1 wrap-anywhere">{children}</span>
    {isChosen && <Check aria-hidden />}
  </label>
);

const useActiveDevice = (room: Room, kind: MediaDeviceKind): string =>
  useSyncExternalStore(
    (onChange) => {
      room.on(RoomEvent.ActiveDeviceChanged, onChange);
      return () => room.off(RoomEvent.ActiveDeviceChanged, onChange);
    },
    () => room.getActiveDevice(kind) ?? 'default',
  );

async function listDevices(kind: MediaDeviceKind) {
  try {
    return { devices: await Room.getLocalDevices(kind, await areLabelsHidden(kind)), isBlocked: false };
  } catch {
    return { devices: await Room.getLocalDevices(kind, false).catch(() => []), isBlocked: true };
  }
}

const isDefault = (id = ''): boolean => id === '' || id === 'default';

/**
 * Browsers only name audio devices to pages that may use the microphone. For cameras, the user isn't asked for
 * permission here.
 */
async function areLabelsHidden(kind: MediaDeviceKind): Promise<boolean> {
  if (kind === 'videoinput') return false;
  const devices = await Room.getLocalDevices(kind, false);
  return (
    devices.some(({ label, deviceId }) => !label && !isDefault(deviceId)) ||
    (devices.length > 0 && devices.every(({ label }) => !label))
  );
}
