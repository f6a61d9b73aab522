import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { REPLY_GESTURE_MODES, SPAM_SENSITIVITIES } from '#src/core/config/app-config.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SettingSwitchRow, SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { sendOnEnterFor } from '#src/chat/render/text/send-on-enter.ts';
import { QuickReactionsSettings } from './quick-reactions-settings.tsx';

const MESSAGES = messageDescriptorMap({
  sendWithEnter: { id: 'chatSettings.sendWithEnter', defaultMessage: 'Send with Enter' },
  sendWithEnterTouch: {
    id: 'chatSettings.sendWithEnterTouch',
    defaultMessage: 'Enter sends the message. Off, Enter is a new line and you send with the button.',
  },
  sendWithEnterDesktop: {
    id: 'chatSettings.sendWithEnterDesktop',
    defaultMessage: 'Enter sends; Shift+Enter for a new line. Off, Ctrl/Cmd+Enter sends.',
  },
  typingIndicators: { id: 'chatSettings.typingIndicators', defaultMessage: 'Typing indicators' },
  typingIndicatorsDescription: {
    id: 'chatSettings.typingIndicatorsDescription',
    defaultMessage: 'Share and see typing status in DMs and channels.',
  },
  hoverActions: { id: 'chatSettings.hoverActions', defaultMessage: 'Message actions on hover' },
  hoverActionsDescription: {
    id: 'chatSettings.hoverActionsDescription',
    defaultMessage: 'Show reactions and actions when hovering a message. Off, right-click a message for them.',
  },
  replyGestures: { id: 'chatSettings.replyGestures', defaultMessage: 'Reply gestures' },
  replyGesturesDescription: {
    id: 'chatSettings.replyGesturesDescription',
    defaultMessage: "Swipe a message left or double-tap it to reply. Off, reply from the message's menu.",
  },
  backLeavesApp: { id: 'chatSettings.backLeavesApp', defaultMessage: 'Back leaves the app' },
  backLeavesAppDescription: {
    id: 'chatSettings.backLeavesAppDescription',
    defaultMessage: 'Off, back switches between the channel list and the chat.',
  },
});

const GESTURES = messageDescriptorMap({
  swipe: { id: 'chatSettings.replyGestures.swipe', defaultMessage: 'Swipe' },
  doubleTap: { id: 'chatSettings.replyGestures.doubleTap', defaultMessage: 'Double-tap' },
  both: { id: 'chatSettings.replyGestures.both', defaultMessage: 'Both' },
  off: { id: 'chatSettings.replyGestures.off', defaultMessage: 'Off' },
});

const SPAM = messageDescriptorMap({
  title: { id: 'chatSettings.spamFilter.title', defaultMessage: 'Spam filtering' },
  footer: {
    id: 'chatSettings.spamFilter.footer',
    defaultMessage:
      'Only changes what this device shows. Folded messages are never deleted and can always be expanded.',
  },
  foldSimilar: { id: 'chatSettings.foldSimilar', defaultMessage: 'Fold similar messages' },
  foldSimilarDescription: {
    id: 'chatSettings.foldSimilarDescription',
    defaultMessage:
      'Collapse bursts of near-identical messages in communities into one row. Off, every message is shown, though a burst still never counts as unread or as a mention.',
  },
  sensitivity: { id: 'chatSettings.spamSensitivity', defaultMessage: 'Sensitivity' },
  sensitivityDescription: {
    id: 'chatSettings.spamSensitivityDescription',
    defaultMessage:
      '{level, select, relaxed {Folds only repeated messages. A crowd of new people arriving at once is always shown.} strict {Folds bursts sooner, with fewer repeats.} other {Folds repeated messages, and bursts from many new accounts at once.}}',
  },
  exemptBridged: { id: 'chatSettings.spamExemptBridged', defaultMessage: 'Always show bridged messages' },
  exemptBridgedDescription: {
    id: 'chatSettings.spamExemptBridgedDescription',
    defaultMessage:
      'Never fold messages a bridge relays from Discord, Matrix, Telegram and other networks. A bridge reconnecting can post many at once from new accounts.',
  },
});

const LEVELS = messageDescriptorMap({
  relaxed: { id: 'chatSettings.spamSensitivity.relaxed', defaultMessage: 'Relaxed' },
  standard: { id: 'chatSettings.spamSensitivity.standard', defaultMessage: 'Standard' },
  strict: { id: 'chatSettings.spamSensitivity.strict', defaultMessage: 'Strict' },
});

export function ChatSettings() {
  const isSignedIn = useCurrentUser().user !== undefined;
  return (
    <>
      <WritingSection />
      <SpamSection />
      {isSignedIn && <QuickReactionsSettings />}
    </>
  );
}

function WritingSection() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { sendOnEnter, replyGestures } = useSettings(['sendOnEnter', 'replyGestures']);
  const isTouch = useIsCoarsePointer();
  return (
    <SettingsSection id="chat">
      <SwitchRow
        label={formatMessage(MESSAGES.sendWithEnter)}
        description={formatMessage(isTouch ? MESSAGES.sendWithEnterTouch : MESSAGES.sendWithEnterDesktop)}
        checked={sendOnEnterFor(sendOnEnter, isTouch)}
        // Touch devices and computers have separate values.
        onCheckedChange={(isOn) =>
          updateConfig((current) => ({
            ...current,
            sendOnEnter: { ...current.sendOnEnter, [isTouch ? 'touch' : 'desktop']: isOn },
          }))
        }
      />
      <SettingSwitchRow
        setting="dmTypingIndicators"
        label={formatMessage(MESSAGES.typingIndicators)}
        description={formatMessage(MESSAGES.typingIndicatorsDescription)}
      />
      {isTouch ? (
        <SelectRow
          stack
          label={formatMessage(MESSAGES.replyGestures)}
          description={formatMessage(MESSAGES.replyGesturesDescription)}
          value={replyGestures}
          options={REPLY_GESTURE_MODES.map((value) => ({ value, label: formatMessage(GESTURES[value]) }))}
          onValueChange={(mode) => updateConfig((current) => ({ ...current, replyGestures: mode }))}
        />
      ) : (
        <SettingSwitchRow
          setting="messageHoverActions"
          label={formatMessage(MESSAGES.hoverActions)}
          description={formatMessage(MESSAGES.hoverActionsDescription)}
        />
      )}
      {isAndroid() && (
        <SettingSwitchRow
          setting="androidBackLeavesApp"
          label={formatMessage(MESSAGES.backLeavesApp)}
          description={formatMessage(MESSAGES.backLeavesAppDescription)}
        />
      )}
    </SettingsSection>
  );
}

function SpamSection() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { foldSimilarMessages, spamSensitivity } = useSettings(['foldSimilarMessages', 'spamSensitivity']);
  const isSearch = useContext(SettingsSearchContext);
  const isWhole = foldSimilarMessages || isSearch;
  return (
    <SettingsSection id="spam-filter" title={formatMessage(SPAM.title)} footer={formatMessage(SPAM.footer)}>
      <SettingSwitchRow
        setting="foldSimilarMessages"
        label={formatMessage(SPAM.foldSimilar)}
        description={formatMessage(SPAM.foldSimilarDescription)}
      />
      {isWhole && (
        <SelectRow
          stack
          label={formatMessage(SPAM.sensitivity)}
          description={formatMessage(SPAM.sensitivityDescription, { level: spamSensitivity })}
          value={spamSensitivity}
          options={SPAM_SENSITIVITIES.map((value) => ({ value, label: formatMessage(LEVELS[value]) }))}
          onValueChange={(level) => updateConfig((current) => ({ ...current, spamSensitivity: level }))}
        />
      )}
      {isWhole && (
        <SettingSwitchRow
          setting="spamExemptBridged"
          label={formatMessage(SPAM.exemptBridged)}
          description={formatMessage(SPAM.exemptBridgedDescription)}
        />
      )}
    </SettingsSection>
  );
}
