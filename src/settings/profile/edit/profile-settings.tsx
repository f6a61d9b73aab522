import { ChevronDown } from 'lucide-react';
import { useContext, useState, type FormEvent } from 'react';
import { isIos } from '#src/core/config/platform.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { useProfilePending } from '#src/core/profiles/profile-pending.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import type { AutosaveStatus } from './autosave.ts';
import { PaymentTargetsEditor } from './payment-targets-editor.tsx';
import { ProfileFieldRows } from './profile-field-rows.tsx';
import { ProfileHead } from './profile-head.tsx';
import { useProfileImages } from './use-profile-images.tsx';
import { useProfileEditor, type EditorValues } from './use-profile-editor.ts';

const MESSAGES = messageDescriptorMap({
  logIn: { id: 'profileSettings.logIn', defaultMessage: 'Log in to edit your profile.' },
  saved: { id: 'profileSettings.saved', defaultMessage: 'Profile saved' },
  notSaved: { id: 'profileSettings.notSaved', defaultMessage: 'Profile not saved' },
  saveDelayed: {
    id: 'profileSettings.saveDelayed',
    defaultMessage: 'Saving is taking longer than expected. Please wait.',
  },
  saveFailed: { id: 'profileSettings.saveFailed', defaultMessage: 'Failed to save profile.' },
  uploading: { id: 'profileSettings.uploading', defaultMessage: 'Uploading…' },
  more: { id: 'profileSettings.more', defaultMessage: 'More' },
  fields: { id: 'profileSettings.fields', defaultMessage: 'Profile Fields' },
  website: { id: 'profileSettings.website', defaultMessage: 'Website' },
  lightning: { id: 'profileSettings.lightning', defaultMessage: 'Lightning' },
  lnurl: { id: 'profileSettings.lnurl', defaultMessage: 'LNURL' },
  bot: { id: 'profileSettings.bot', defaultMessage: 'Bot Account' },
  botDescription: { id: 'profileSettings.botDescription', defaultMessage: 'Mark this account as automated' },
});

/** The user's own profile. Changes are saved automatically. */
export function ProfileSettings() {
  const { formatMessage } = useAppIntl();
  const { user, event } = useCurrentUserProfile();
  const isPending = useProfilePending(user?.pubkey);
  if (!user) return <p>{formatMessage(MESSAGES.logIn)}</p>;
  if (isPending && !event) {
    return (
      <p role="status" className="flex items-center gap-2">
        <Spinner className="size-4" />
        {formatMessage(COMMON_MESSAGES.loading)}
      </p>
    );
  }
  return <Editor key={user.pubkey} pubkey={user.pubkey} />;
}

function Editor({ pubkey }: { readonly pubkey: string }) {
  const { formatMessage } = useAppIntl();
  const isSearch = useContext(SettingsSearchContext);
  const [isMoreOpen, setIsMoreOpen] = useState(false);
  const { autosave, values, status, arePaymentsLoading, setImage } = useProfileEditor();
  const images = useProfileImages(setImage);
  const change = (part: Partial<EditorValues>) => autosave.change(part);
  const saveNow = () => void autosave.saveNow();
  const onSubmit = (event: FormEvent) => {
    event.preventDefault();
    saveNow();
  };
  const hasMore = isMoreOpen || isSearch;
  return (
    // Leaving a field saves it.
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions
    <form className="grid gap-7" noValidate onSubmit={onSubmit} onBlur={saveNow}>
      <ProfileHead {...{ pubkey, values }} onChange={change} onPickImage={images.pick} />
      {images.dialog}
      {images.isUploading && (
        <p role="status" className="-my-3 flex items-center gap-2 text-sm text-muted-foreground">
          <Spinner className="size-4" />
          {formatMessage(MESSAGES.uploading)}
        </p>
      )}
      {!isSearch && (
        <button
          type="button"
          aria-expanded={isMoreOpen}
          className="-my-3 flex w-fit items-center gap-1.5 rounded-sm font-medium touch:min-h-11"
          onClick={() => setIsMoreOpen(!isMoreOpen)}
        >
          {formatMessage(MESSAGES.more)}
          <ChevronDown aria-hidden className={cn('size-4 stroke-2 transition-transform', isMoreOpen && 'rotate-180')} />
        </button>
      )}
      {hasMore && (
        <>
          <SettingsSection title={formatMessage(MESSAGES.fields)}>
            <TextRow
              label={formatMessage(MESSAGES.website)}
              value={values.website}
              placeholder="https://you.example"
              inputMode="url"
              onChange={(website) => change({ website })}
            />
            {!isIos() && (
              <TextRow
                label={formatMessage(MESSAGES.lightning)}
                value={values.lud16}
                placeholder="you@wallet.example"
                inputMode="email"
                onChange={(lud16) => change({ lud16 })}
              />
            )}
            {!isIos() && (
              <TextRow
                label={formatMessage(MESSAGES.lnurl)}
                value={values.lud06}
                placeholder="lnurl1…"
                onChange={(lud06) => change({ lud06 })}
              />
            )}
            <ProfileFieldRows
              fields={values.fields}
              onEdit={(edit) => change({ fields: edit(autosave.getState().values.fields) })}
            />
            <SwitchRow
              label={formatMessage(MESSAGES.bot)}
              description={formatMessage(MESSAGES.botDescription)}
              checked={values.bot}
              onCheckedChange={(bot) => change({ bot })}
            />
          </SettingsSection>
          {!isIos() && (
            <PaymentTargetsEditor
              rows={values.payments}
              isLoading={arePaymentsLoading}
              onChange={(payments) => change({ payments })}
            />
          )}
        </>
      )}
      {!isSearch && <SaveStatus status={status} onRetry={saveNow} />}
    </form>
  );
}

interface TextRowProps {
  readonly label: string;
  readonly value: string;
  readonly placeholder: string;
  readonly inputMode?: 'url' | 'email';
  readonly onChange: (value: string) => void;
}

const TextRow = ({ label, onChange, ...input }: TextRowProps) => (
  <SettingsRow label={label} stack>
    <Input
      aria-label={label}
      autoComplete="off"
      autoCapitalize="none"
      spellCheck={false}
      className="sm:w-72"
      onChange={(event) => onChange(event.currentTarget.value)}
      {...input}
    />
  </SettingsRow>
);

interface SaveStatusProps {
  readonly status: AutosaveStatus;
  readonly onRetry: () => void;
}

const STATUS_LINE = '-my-3 flex min-h-11 items-center gap-3 text-sm';

function SaveStatus({ status, onRetry }: SaveStatusProps) {
  const { formatMessage } = useAppIntl();
  if (status === 'error') {
    return (
      <div className={STATUS_LINE}>
        <ErrorLine>{formatMessage(MESSAGES.saveFailed)}</ErrorLine>
        <Button size="small" onClick={onRetry}>
          {formatMessage(COMMON_MESSAGES.retry)}
        </Button>
      </div>
    );
  }
  const texts = {
    idle: undefined,
    saved: MESSAGES.saved,
    pending: MESSAGES.notSaved,
    saving: COMMON_MESSAGES.saving,
    delayed: MESSAGES.saveDelayed,
  };
  const text = texts[status];
  return (
    <p role="status" className={cn(STATUS_LINE, 'text-muted-foreground')}>
      {status === 'saving' && <Spinner className="size-4" />}
      {text && formatMessage(text)}
    </p>
  );
}
