import { BatteryCharging, Bell } from 'lucide-react';
import { useEffect, useState } from 'react';
import { sleep } from '#src/core/clock.ts';
import { writeLocal } from '#src/core/local-storage.ts';
import { BATTERY_PROMPT_SHOWN_KEY, NATIVE_PROMPT_SHOWN_KEY } from '#src/core/names/storage-keys.ts';
import { requestBatteryExemption } from '#src/core/native/notification-service.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { WizardShell, WizardStep } from '#src/shell/ui/panes/wizard-shell.tsx';
import { requestNativeNotifications } from '#src/notify/android/native-enablement.ts';
import {
  markWebPushPromptShown,
  notificationPromptKind,
  runNotificationPromptAction,
} from '#src/notify/push/notification-prompt.ts';
import type { Question } from './types.ts';

const MESSAGES = messageDescriptorMap({
  notificationsTitle: { id: 'loginSetup.notifications.title', defaultMessage: 'stay in the loop' },
  notifications: {
    id: 'loginSetup.notifications.description',
    defaultMessage:
      'OSTREL can notify you about direct messages, mentions and replies while the app is closed. Nothing leaves your device to a push service; your phone holds the connection itself.',
  },
  webpush: {
    id: 'loginSetup.webpush.description',
    defaultMessage:
      "OSTREL can notify you about direct messages, mentions and replies even while it's closed. Notifications go through your browser's push service but carry no message content. OSTREL decrypts them on your device.",
  },
  foreground: {
    id: 'loginSetup.webpush.foregroundDescription',
    defaultMessage:
      "OSTREL can notify you about direct messages, mentions and replies while it's open, even behind another window. This browser can't deliver notifications once OSTREL is closed, so nothing leaves your device for them.",
  },
  enable: { id: 'loginSetup.enableNotifications', defaultMessage: 'Enable notifications' },
  batteryTitle: { id: 'loginSetup.battery.title', defaultMessage: 'keep it connected' },
  battery: {
    id: 'loginSetup.battery.description',
    defaultMessage:
      "Android's battery optimization suspends OSTREL's connection in the background, which silently stops notifications. Allowing background usage keeps them arriving.",
  },
  allow: { id: 'loginSetup.battery.allow', defaultMessage: 'Allow background usage' },
  notNow: { id: 'loginSetup.notNow', defaultMessage: 'Not now' },
});

/**
 * The browser's own dialog can stay open, and registering for push can take long. The user doesn't have to wait for
 * either.
 */
const PATIENCE_MS = 5_000;

interface QuestionScreenProps {
  readonly question: Question;
  readonly index: number;
  readonly total: number;
  readonly onDone: (isGranted?: boolean) => void;
}

/** Each question is asked once on a device, whatever the answer is. */
export function QuestionScreen({ index, onDone, question, total }: QuestionScreenProps) {
  const { formatMessage } = useAppIntl();
  const [isAllowing, setIsAllowing] = useState(false);
  useEffect(() => MARK_SHOWN[question](), [question]);
  const isBattery = question === 'battery';
  const Icon = isBattery ? BatteryCharging : Bell;
  const isForeground = question === 'webpush' && notificationPromptKind() === 'foreground';
  const allow = async () => {
    setIsAllowing(true);
    // A refusal is an answer too, and the settings explain other errors.
    onDone(await ALLOW[question]().catch(() => false));
  };
  return (
    <WizardShell index={index} total={total} stepKey={question} zClassName="z-260">
      <WizardStep
        glyph={
          <span className="grid size-20 place-items-center bg-primary/10 text-primary cut-lg">
            <Icon aria-hidden className="size-9" />
          </span>
        }
        title={formatMessage(isBattery ? MESSAGES.batteryTitle : MESSAGES.notificationsTitle)}
        description={formatMessage(MESSAGES[isForeground ? 'foreground' : question])}
      >
        <Button variant="primary" size="large" disabled={isAllowing} onClick={() => void allow()}>
          {formatMessage(isBattery ? MESSAGES.allow : MESSAGES.enable)}
        </Button>
        <Button variant="ghost" size="large" disabled={isAllowing} onClick={() => onDone()}>
          {formatMessage(MESSAGES.notNow)}
        </Button>
      </WizardStep>
    </WizardShell>
  );
}

const MARK_SHOWN: Readonly<Record<Question, () => void>> = {
  notifications: () => void writeLocal(NATIVE_PROMPT_SHOWN_KEY, '1'),
  webpush: markWebPushPromptShown,
  battery: () => void writeLocal(BATTERY_PROMPT_SHOWN_KEY, '1'),
};

const ALLOW: Readonly<Record<Question, () => Promise<boolean>>> = {
  notifications: requestNativeNotifications,
  webpush: () => Promise.race([runNotificationPromptAction(), sleep(PATIENCE_MS)]).then(() => true),
  battery: () => requestBatteryExemption().then(() => true),
};
