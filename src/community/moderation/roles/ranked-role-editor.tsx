import { Trash2 } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import type { RoleFields } from '#src/community/admin/roles/ranked/plan-roles.ts';
import { moveMessagesAllowed } from '#src/community/protocol/roster/move-messages.ts';
import { PERMISSION_CATALOG } from '#src/community/protocol/roster/permission-catalog.ts';
import { ActionDialog } from '../dialogs/action-dialog.tsx';
import { mergeFields, mergeRights } from './merge-rights.ts';
import { RankedChangeProgress } from './ranked-change-progress.tsx';
import { CheckRow, PermissionRows, RoleColorField, RoleNameField } from './role-form.tsx';
import { DISPLAY_TEXTS } from './role-texts.ts';

const MESSAGES = messageDescriptorMap({
  everyoneIntro: {
    id: 'rankedRolesView.everyoneIntro',
    defaultMessage: 'What every member holds, beneath every role.',
  },
  mentionable: { id: 'rankedRolesView.mentionable', defaultMessage: 'Anyone can mention this role' },
  mentionableHint: {
    id: 'rankedRolesView.mentionableHint',
    defaultMessage: 'Members without Mention everyone can still @mention it.',
  },
  delete: { id: 'rankedRolesView.deleteRole', defaultMessage: 'Delete role' },
  deleteTitle: { id: 'rankedRolesView.deleteTitle', defaultMessage: 'Delete {name}?' },
  deleteHeading: { id: 'rankedRolesView.deleteHeading', defaultMessage: 'delete {name}?' },
  deleteBody: {
    id: 'rankedRolesView.deleteBody',
    defaultMessage:
      "{count, plural, =0 {Nobody holds it. Deleting a role can't be undone.} one {It's taken from the # member who holds it. Deleting a role can't be undone.} other {It's taken from the # members who hold it. Deleting a role can't be undone.}}",
  },
});

export interface RankedRoleEditorProps {
  /** Whether this edits the permissions of all members, which have no name or colour. */
  readonly everyone?: boolean;
  readonly initial: RoleFields;
  /** Only for a new role. `restart` resets the form with other values. */
  readonly header?: ((restart: (initial: RoleFields) => void) => ReactNode) | undefined;
  readonly holders: number;
  readonly mayGive: (bit: bigint) => boolean;
  readonly canDelete: boolean;
  readonly saving: boolean;
  readonly published: number;
  readonly planned: number;
  readonly error: string | undefined;
  readonly onSave: (fields: RoleFields) => void;
  readonly onDelete: () => void;
  readonly onCancel: () => void;
}

/**
 * Starts with `initial`. If others change the role meanwhile, the form keeps its values, and saving keeps the others'
 * changes.
 */
export function RankedRoleEditor({
  canDelete,
  error,
  everyone = false,
  header,
  holders,
  initial,
  mayGive,
  onCancel,
  onDelete,
  onSave,
  planned,
  published,
  saving,
}: RankedRoleEditorProps) {
  const { formatMessage } = useAppIntl();
  const [opened, setOpened] = useState(initial);
  const [fields, setFields] = useState(initial);
  const [movesMessages, setMovesMessages] = useState(() => moveMessagesAllowed(initial));
  const [isDeleting, setDeleting] = useState(false);
  const restart = (from: RoleFields) => {
    setOpened(from);
    setFields(from);
    setMovesMessages(moveMessagesAllowed(from));
  };
  const change = (changes: Partial<RoleFields>) => setFields({ ...fields, ...changes });
  const progress = saving && <RankedChangeProgress {...{ planned, published }} />;
  return (
    <form
      className="grid max-w-xl grid-cols-1 gap-5"
      onSubmit={(event) => {
        event.preventDefault();
        const rights = mergeRights(opened, initial, { permissions: fields.permissions, movesMessages });
        if (!saving) onSave({ ...mergeFields(opened, initial, fields), ...rights });
      }}
    >
      {header?.(restart)}
      {everyone ? (
        <p className="text-muted-foreground">{formatMessage(MESSAGES.everyoneIntro)}</p>
      ) : (
        <>
          <RoleNameField value={fields.name} isSuggested={header !== undefined} onChange={(name) => change({ name })} />
          <RoleColorField color={fields.color} disabled={saving} onChange={(color) => change({ color })} />
          <div>
            <CheckRow
              label={DISPLAY_TEXTS.display}
              hint={DISPLAY_TEXTS.displayHint}
              checked={fields.display === true}
              disabled={saving}
              onChange={(display) => change({ display })}
            />
            <CheckRow
              label={MESSAGES.mentionable}
              hint={MESSAGES.mentionableHint}
              checked={fields.mentionable === true}
              disabled={saving}
              onChange={(mentionable) => change({ mentionable })}
            />
          </div>
        </>
      )}
      <PermissionRows
        catalog={PERMISSION_CATALOG}
        permissions={fields.permissions}
        disabled={saving}
        mayGive={mayGive}
        onChange={(permissions) => change({ permissions })}
        {...(!everyone && { movesMessages, onMovesMessages: setMovesMessages })}
      />
      <div className="-bottom-4 grid gap-3 bg-background py-4 tall:sticky">
        {error && !isDeleting && <Alert variant="destructive">{error}</Alert>}
        <div className="flex flex-wrap justify-end gap-2">
          {canDelete && (
            <IconButton
              label={formatMessage(MESSAGES.delete)}
              disabled={saving}
              className="me-auto size-10 text-destructive"
              onClick={() => setDeleting(true)}
            >
              <Trash2 />
            </IconButton>
          )}
          <Button variant="ghost" disabled={saving} onClick={onCancel}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          <Button type="submit" variant="primary" busy={saving}>
            {formatMessage(COMMON_MESSAGES.save)}
          </Button>
        </div>
        {!isDeleting && progress}
      </div>
      {isDeleting && (
        <ActionDialog
          tone="destructive"
          icon={<Trash2 />}
          title={formatMessage(MESSAGES.deleteTitle, { name: opened.name })}
          heading={formatMessage(MESSAGES.deleteHeading, { name: opened.name })}
          description={formatMessage(MESSAGES.deleteBody, { count: holders })}
          confirmLabel={formatMessage(MESSAGES.delete)}
          isRunning={saving}
          isCloseDisabled={saving}
          error={error}
          onClose={() => setDeleting(false)}
          onConfirm={onDelete}
        >
          {progress}
        </ActionDialog>
      )}
    </form>
  );
}
