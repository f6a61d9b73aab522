import { ChevronDown, Lock, LockOpen, SlidersVertical, Ticket } from 'lucide-react';
import { useId, useState, type FormEvent } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '#src/shell/ui/collapsible.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Field } from '#src/shell/ui/inputs/field.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import type { RelayGroup } from '../types.ts';
import { MAX_NAME, MAX_TOPIC } from './group-field-limits.ts';
import { changedFields, type GroupFields } from './group-fields.ts';
import { InviteCode } from './invite-code.tsx';
import { OptionRow } from './option-row.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'groupSettingsDialog.title', defaultMessage: '#{name} settings' },
  channelSettings: { id: 'groupSettingsDialog.channelSettings', defaultMessage: 'Channel settings' },
  channelName: { id: 'groupSettingsDialog.channelName', defaultMessage: 'Channel name' },
  advanced: { id: 'groupSettingsDialog.advanced', defaultMessage: 'Advanced' },
  topic: { id: 'groupSettingsDialog.topic', defaultMessage: 'Topic' },
  bannerUrl: { id: 'groupSettingsDialog.bannerUrl', defaultMessage: 'Banner image URL' },
  private: { id: 'groupSettingsDialog.private', defaultMessage: 'Private' },
  privateDescription: {
    id: 'groupSettingsDialog.privateDescription',
    defaultMessage: 'Only members can read messages.',
  },
  inviteOnly: { id: 'groupSettingsDialog.inviteOnly', defaultMessage: 'Invite only' },
  inviteOnlyDescription: {
    id: 'groupSettingsDialog.inviteOnlyDescription',
    defaultMessage: 'People need an invite code to join.',
  },
  saveChanges: { id: 'groupSettingsDialog.saveChanges', defaultMessage: 'Save changes' },
  channelUpdated: { id: 'groupSettingsDialog.channelUpdated', defaultMessage: 'Channel updated' },
  editRejected: { id: 'groupSettingsDialog.editRejected', defaultMessage: 'The relay rejected the edit.' },
});

export interface GroupSettingsDialogProps {
  readonly relayUrl: RelayUrl;
  readonly group: RelayGroup;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** For the admins of a channel. */
export function GroupSettingsDialog({ group, onOpenChange, open, relayUrl }: GroupSettingsDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title, { name: group.name })}>
        <GroupSettingsForm {...{ group, relayUrl }} onClose={() => onOpenChange(false)} />
      </ChromeDialogContent>
    </Dialog>
  );
}

interface GroupSettingsFormProps extends Pick<GroupSettingsDialogProps, 'relayUrl' | 'group'> {
  readonly onClose: () => void;
}

function GroupSettingsForm({ group, onClose, relayUrl }: GroupSettingsFormProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const { editMetadata } = useGroupModeration(relayUrl, group.id);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.editRejected));
  // Only the fields that the user has changed. The others show the group's current state, even if someone else changes
  // it meanwhile.
  const [edits, setEdits] = useState<Partial<GroupFields>>({});
  const { about = '', banner = '', isClosed, isPrivate, name } = { ...group, ...edits };
  const edit = (fields: Partial<GroupFields>) => setEdits((known) => ({ ...known, ...fields }));
  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (isRunning) return;
    const patch = changedFields(group, edits);
    if (Object.keys(patch).length > 0) {
      const failure = await run(() => editMetadata({ patch }));
      if (failure !== undefined) return;
      toast({ title: formatMessage(MESSAGES.channelUpdated) });
    }
    onClose();
  };
  return (
    <>
      <ChromeDialogHeader
        icon={<SlidersVertical />}
        title={formatMessage(MESSAGES.channelSettings)}
        description={name.trim() || group.name}
      />
      <form className="grid grid-cols-1 gap-4" onSubmit={(event) => void save(event)}>
        <Field id={`${id}-name`} label={formatMessage(MESSAGES.channelName)}>
          <Input
            id={`${id}-name`}
            value={name}
            maxLength={MAX_NAME}
            autoComplete="off"
            readOnly={isRunning}
            onChange={(event) => edit({ name: event.currentTarget.value })}
          />
        </Field>
        <InviteCode {...{ group, relayUrl }} />
        <Collapsible>
          <CollapsibleTrigger className="group flex w-full items-center gap-1 py-1 text-start font-medium">
            <ChevronDown aria-hidden className="size-4 transition-transform group-data-[state=closed]:-rotate-90" />
            {formatMessage(MESSAGES.advanced)}
          </CollapsibleTrigger>
          <CollapsibleContent className="grid grid-cols-1 gap-3 pt-2">
            <Field id={`${id}-topic`} label={formatMessage(MESSAGES.topic)}>
              <Textarea
                id={`${id}-topic`}
                rows={2}
                value={about}
                maxLength={MAX_TOPIC}
                readOnly={isRunning}
                onChange={(event) => edit({ about: event.currentTarget.value })}
              />
            </Field>
            <Field id={`${id}-banner`} label={formatMessage(MESSAGES.bannerUrl)}>
              <Input
                id={`${id}-banner`}
                value={banner}
                inputMode="url"
                placeholder="https://…"
                autoComplete="off"
                autoCapitalize="none"
                autoCorrect="off"
                spellCheck={false}
                readOnly={isRunning}
                onChange={(event) => edit({ banner: event.currentTarget.value })}
              />
            </Field>
            <div>
              <OptionRow
                icon={isPrivate ? <Lock /> : <LockOpen />}
                label={formatMessage(MESSAGES.private)}
                description={formatMessage(MESSAGES.privateDescription)}
                checked={isPrivate}
                disabled={isRunning}
                onCheckedChange={(isOn) => edit({ isPrivate: isOn })}
              />
              <OptionRow
                icon={<Ticket />}
                label={formatMessage(MESSAGES.inviteOnly)}
                description={formatMessage(MESSAGES.inviteOnlyDescription)}
                checked={isClosed}
                disabled={isRunning}
                onCheckedChange={(isOn) => edit({ isClosed: isOn })}
              />
            </div>
          </CollapsibleContent>
        </Collapsible>
        {error && <ErrorLine>{error}</ErrorLine>}
        <ChromeDialogFooter>
          <Button variant="ghost" onClick={onClose}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          <Button type="submit" variant="primary" busy={isRunning}>
            {isRunning ? formatMessage(COMMON_MESSAGES.saving) : formatMessage(MESSAGES.saveChanges)}
          </Button>
        </ChromeDialogFooter>
      </form>
    </>
  );
}
