// Push to talk is only available in the desktop shell, which detects its key even while other apps have the focus.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { askDesktop, getDesktopShell, isDesktopShell, listenToDesktop } from '#src/core/desktop/desktop-shell.ts';
import type { PushToTalkBinding, PushToTalkStatus } from '#src/core/desktop/types.ts';
import { Listeners } from '#src/core/listeners.ts';
import { readLocal, readLocalObject, watchOtherTabsLocal, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_TO_TALK_KEY } from '#src/core/names/storage-keys.ts';
import { flag, object, text, valueOf, where } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

export interface PushToTalkSettings {
  readonly enabled: boolean;
  readonly binding: PushToTalkBinding;
}

/** The state that the microphone button shows. */
export interface PushToTalkRuntime {
  /** The key is registered and controls the microphone. */
  readonly ready: boolean;
  readonly pressed: boolean;
  readonly bindingLabel: string | null;
}

const TEXTS = messageDescriptorMap({
  unsupportedBuild: {
    id: 'pushToTalk.unsupportedBuild',
    defaultMessage: 'This desktop build does not include push to talk.',
  },
  registerFailed: {
    id: 'pushToTalk.registerFailed',
    defaultMessage: 'The global push-to-talk shortcut could not be registered.',
  },
});

const CAPS_LOCK: PushToTalkBinding = {
  code: 'CapsLock',
  label: 'Caps Lock',
  altKey: false,
  ctrlKey: false,
  metaKey: false,
  shiftKey: false,
};
const DEFAULT_PUSH_TO_TALK: PushToTalkSettings = { enabled: false, binding: CAPS_LOCK };

const NAME = where(text, (name) => name !== '');
const BINDING = object({ code: NAME, label: NAME, altKey: flag, ctrlKey: flag, metaKey: flag, shiftKey: flag });
const SETTINGS = object({ enabled: flag, binding: BINDING });

const settingsChanges = new Listeners();
let known: { readonly stored: string | null; readonly settings: PushToTalkSettings } | undefined;

/** Returns the same object until the setting changes. */
export function readPushToTalkSettings(): PushToTalkSettings {
  const stored = readLocal(PUSH_TO_TALK_KEY);
  if (known?.stored !== stored) {
    known = { stored, settings: valueOf(SETTINGS, readLocalObject(PUSH_TO_TALK_KEY)) ?? DEFAULT_PUSH_TO_TALK };
  }
  return known.settings;
}

export function savePushToTalkSettings({ enabled, binding }: PushToTalkSettings): void {
  const settings = { enabled, binding: valueOf(BINDING, binding) ?? CAPS_LOCK };
  writeLocal(PUSH_TO_TALK_KEY, JSON.stringify(settings));
  // If storage fails, the setting lasts until the page closes.
  known = { stored: readLocal(PUSH_TO_TALK_KEY), settings };
  settingsChanges.notify();
}

function subscribePushToTalkSettings(listener: () => void): Release {
  const stopHere = settingsChanges.subscribe(listener);
  const stopElsewhere = watchOtherTabsLocal(PUSH_TO_TALK_KEY, listener);
  return () => {
    stopHere();
    stopElsewhere();
  };
}

/** If true, calls begin muted and the key controls the microphone. */
export const isPushToTalkOn = (): boolean => isDesktopShell() && readPushToTalkSettings().enabled;

export const usePushToTalkSettings = (): PushToTalkSettings =>
  useSyncExternalStore(subscribePushToTalkSettings, readPushToTalkSettings);

const KEY_NAMES: Readonly<Record<string, string>> = {
  AltLeft: 'Left Alt',
  AltRight: 'Right Alt',
  ArrowDown: 'Down Arrow',
  ArrowLeft: 'Left Arrow',
  ArrowRight: 'Right Arrow',
  ArrowUp: 'Up Arrow',
  Backquote: '`',
  Backslash: '\\',
  BracketLeft: '[',
  BracketRight: ']',
  CapsLock: 'Caps Lock',
  ControlLeft: 'Left Ctrl',
  ControlRight: 'Right Ctrl',
  Equal: '=',
  MetaLeft: 'Left Meta',
  MetaRight: 'Right Meta',
  Minus: '-',
  NumpadAdd: 'Numpad +',
  NumpadDecimal: 'Numpad .',
  NumpadDivide: 'Numpad /',
  NumpadEnter: 'Numpad Enter',
  NumpadMultiply: 'Numpad *',
  NumpadSubtract: 'Numpad -',
  PageDown: 'Page Down',
  PageUp: 'Page Up',
  Period: '.',
  Quote: "'",
  Semicolon: ';',
  ShiftLeft: 'Left Shift',
  ShiftRight: 'Right Shift',
  Slash: '/',
  Space: 'Space',
};

type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

/** Whether the key is a modifier itself. */
export const isModifierCode = (code: string): boolean => /^(?:Alt|Control|Meta|Shift)(?:Left|Right)$/.test(code);

/** `undefined` for keys that the system doesn't identify. */
export function bindingFromKeyEvent(event: KeyPress): PushToTalkBinding | undefined {
  const { code, key } = event;
  if (!code || code === 'Unidentified') return undefined;
  // A modifier pressed alone is the key itself, not an additional modifier.
  const held = {
    altKey: event.altKey && !code.startsWith('Alt'),
    ctrlKey: event.ctrlKey && !code.startsWith('Control'),
    metaKey: event.metaKey && !code.startsWith('Meta'),
    shiftKey: event.shiftKey && !code.startsWith('Shift'),
  };
  const names = [
    held.ctrlKey && 'Ctrl',
    held.altKey && 'Alt',
    held.shiftKey && 'Shift',
    held.metaKey && 'Meta',
    keyName(code, key),
  ];
  return { code, label: names.filter(Boolean).join(' + '), ...held };
}

function keyName(code: string, key: string): string {
  const [, kind, sign] = /^(Key|Digit|Numpad)([A-Z]|\d)$/.exec(code) ?? [];
  if (sign) return kind === 'Numpad' ? `Numpad ${sign}` : sign;
  return KEY_NAMES[code] ?? (key || code);
}

/** Registers the key with the shell; null unregisters it. */
export async function configurePushToTalk(binding: PushToTalkBinding | null): Promise<PushToTalkStatus> {
  const status = await askDesktop('configurePushToTalk', [binding]);
  if (status) return withReadableLabel(status);
  const reason = getDesktopShell()?.configurePushToTalk ? TEXTS.registerFailed : TEXTS.unsupportedBuild;
  return { supported: false, backend: null, bindingLabel: binding?.label ?? null, reason: translate(reason) };
}

export const setPushToTalkActive = async (isActive: boolean): Promise<boolean> =>
  (await askDesktop('setPushToTalkActive', [isActive])) ?? false;

export const openPushToTalkSystemSettings = async (): Promise<boolean> =>
  (await askDesktop('openPushToTalkSystemSettings', [])) ?? false;

export const onPushToTalkState = (listener: (isPressed: boolean) => void): Release =>
  listenToDesktop('onPushToTalkState', listener);

export const onPushToTalkStatus = (listener: (status: PushToTalkStatus) => void): Release =>
  listenToDesktop('onPushToTalkStatus', (status) => listener(withReadableLabel(status)));

const withReadableLabel = (status: PushToTalkStatus): PushToTalkStatus => ({
  ...status,
  bindingLabel: status.bindingLabel && readableShortcut(status.bindingLabel),
});

/** Some desktop environments describe a shortcut as "Press ctrl+k". */
function readableShortcut(label: string): string {
  const shortcut = label.replaceAll(/\bPress\s+/gi, '');
  if (shortcut === label) return label;
  return shortcut
    .split('+')
    .map((key) => key.trim())
    .map((key) => (key.length === 1 ? key.toUpperCase() : key))
    .join(' + ');
}

const IDLE: PushToTalkRuntime = { ready: false, pressed: false, bindingLabel: null };
const runtimeChanges = new Listeners();
let runtime = IDLE;

export function setPushToTalkRuntime(next: PushToTalkRuntime): void {
  const { ready, pressed, bindingLabel } = runtime;
  if (next.ready === ready && next.pressed === pressed && next.bindingLabel === bindingLabel) return;
  runtime = next;
  runtimeChanges.notify();
}

/** The key currently controls the microphone, so nothing else may turn it on. */
export const isPushToTalkReady = (): boolean => runtime.ready;

export const usePushToTalkRuntime = (): PushToTalkRuntime =>
  useSyncExternalStore(
    (onChange) => runtimeChanges.subscribe(onChange),
    () => runtime,
  );

const releases = new Listeners();

/** Call this when the user controls the microphone by its button. The key is then ignored until the call ends. */
export const requestPushToTalkRelease = (): void => releases.notify();
export const onPushToTalkRelease = (listener: () => void): Release => releases.subscribe(listener);
