import { useId, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useFocusWhenBack } from '#src/shell/ui/focus/use-focus-when-back.ts';
import { useCommunityMetadata } from '#src/community/admin/metadata/use-community-metadata.ts';
import { messageExpirationSeconds } from '#src/community/protocol/rules/message-lifetime.ts';
import { sendCommunityTimerChange } from '#src/community/sync/send/send-community-timer-change.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import {
  communityDurationLabel,
  TAVRINE_DISAPPEARING_PRESETS,
} from '#src/community/view/disappearing/lifetime-texts.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communitySettingsView.disappearing.title', defaultMessage: 'Disappearing messages' },
  timer: { id: 'communitySettingsView.disappearing.timer', defaultMessage: 'Disappearing messages timer' },
  after: {
    id: 'communitySettingsView.disappearing.after',
    defaultMessage: 'New messages disappear after {duration}',
  },
  offShort: { id: 'communitySettingsView.disappearing.offShort', defaultMessage: 'Off' },
  onHint: {
    id: 'communitySettingsView.disappearing.onHint',
    defaultMessage:
      'Messages in every channel are deleted for everyone after this long. Changes apply to new messages only.',
  },
  offHint: {
    id: 'communitySettingsView.disappearing.offHint',
    defaultMessage:
      'Messages are kept forever. When set, messages in every channel delete for everyone after the chosen time.',
  },
  set: { id: 'communitySettingsView.disappearing.set', defaultMessage: 'Disappearing messages: {duration}' },
  off: { id: 'communitySettingsView.disappearing.off', defaultMessage: 'Disappearing messages turned off' },
  failed: {
    id: 'communitySettingsView.disappearing.failed',
    defaultMessage: "Couldn't update disappearing messages",
  },
});

/** Sets how long messages are kept in the whole community. */
export function DisappearingSection() {
  const { formatMessage } = useAppIntl();
  const { can, channels, community, control, isDissolved } = useCommunityPage();
  const { user } = useCurrentUser();
  const { nostr } = useNostr();
  const { updateMetadata } = useCommunityMetadata(community);
  const [isSaving, setSaving] = useState(false);
  const timer = useFocusWhenBack(isSaving);
  const id = useId();
  const seconds = messageExpirationSeconds(control?.metadata && { ...control.metadata });
  const duration = communityDurationLabel(seconds);
  const isPreset = TAVRINE_DISAPPEARING_PRESETS.some((preset) => preset.seconds === seconds);

  const choose = async (next: number) => {
    if (next === seconds || !user || !community) return;
    setSaving(true);
    try {
      await updateMetadata({ message_expiration: next });
      // The new setting applies even if posting a notice in a channel fails.
      await sendCommunityTimerChange(
        nostr,
        community,
        channels,
        user.signer,
        user.pubkey,
        next,
        ingestChannelMessages,
      ).catch(() => {});
      toast({
        title:
          next > 0
            ? formatMessage(MESSAGES.set, { duration: communityDurationLabel(next) })
            : formatMessage(MESSAGES.off),
      });
    } catch (error) {
      toastFailure(formatMessage(MESSAGES.failed), error);
    } finally {
      setSaving(false);
    }
  };
  return (
    <section aria-labelledby={id} className="grid grid-cols-1 gap-2">
      <h3 id={id} className="font-semibold">
        {formatMessage(MESSAGES.title)}
      </h3>
      {can.manageMetadata && !isDissolved ? (
        <div className="flex items-center gap-2">
          <Select value={String(seconds)} disabled={isSaving} onValueChange={(value) => void choose(Number(value))}>
            <SelectTrigger ref={timer} aria-label={formatMessage(MESSAGES.timer)} className="w-44 min-w-0">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {TAVRINE_DISAPPEARING_PRESETS.map((preset) => (
                <SelectItem key={preset.seconds} value={String(preset.seconds)}>
                  {preset.label}
                </SelectItem>
              ))}
              {!isPreset && <SelectItem value={String(seconds)}>{duration}</SelectItem>}
            </SelectContent>
          </Select>
          {isSaving && <Spinner className="size-4" />}
        </div>
      ) : (
        <p>{seconds > 0 ? formatMessage(MESSAGES.after, { duration }) : formatMessage(MESSAGES.offShort)}</p>
      )}
      <p className="text-sm text-muted-foreground">{formatMessage(seconds > 0 ? MESSAGES.onHint : MESSAGES.offHint)}</p>
    </section>
  );
}
