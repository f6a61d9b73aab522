import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Texts shared by the screens for ranked and older roles. */
export const ROLE_TEXTS = messageDescriptorMap({
  create: { id: 'rolesView.createRole', defaultMessage: 'Create role' },
  saved: { id: 'rolesView.roleSaved', defaultMessage: 'Role saved' },
  saveFailed: { id: 'rolesView.saveFailed', defaultMessage: "Couldn't save the role." },
});

export const DISPLAY_TEXTS = messageDescriptorMap({
  display: { id: 'rolesView.display', defaultMessage: 'Display on member list' },
  displayHint: {
    id: 'rolesView.displayHint',
    defaultMessage: "Group holders under this role's own name in the member panel.",
  },
});
