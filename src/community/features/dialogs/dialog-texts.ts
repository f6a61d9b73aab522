import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';

/** Texts shared by several screens of dialogs. */
export const DIALOG_TEXTS = messageDescriptorMap({
  title: { id: 'dialogs.title', defaultMessage: 'Dialogs' },
  create: { id: 'dialogs.create', defaultMessage: 'New dialog' },
  edit: { id: 'dialogs.edit', defaultMessage: 'Edit dialog' },
  tags: { id: 'dialogs.tags', defaultMessage: 'Hashtags' },
  tagsHint: { id: 'dialogs.tagsHint', defaultMessage: 'Separate tags with commas' },
  tagMessage: { id: 'dialogs.tagMessage', defaultMessage: 'Edit hashtags' },
  noResults: { id: 'dialogs.noResults', defaultMessage: 'No matching dialogs.' },
  openSource: { id: 'dialogs.openSource', defaultMessage: 'Open' },
  copyFailed: { id: 'dialogs.copyFailed', defaultMessage: 'Could not copy the link.' },
});
