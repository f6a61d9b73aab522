/**
 * What only somebody who acts needs: to write, send, change, react. Nothing of it is loaded for reading. The build puts
 * all of it into one file, which is there before the first letter has been typed. Whoever uses one of these imports it
 * at its use, in the same way as here.
 */
const ACTING_PARTS: readonly (() => Promise<unknown>)[] = [
  () => import('#src/shell/ui/shared-tooltip.tsx'),
  () => import('#src/accounts/signers/signer-nudger.ts'),
  () => import('#src/accounts/signers/proof-of-work.ts'),
  () => import('#src/accounts/settings/documents/write-settings-doc.ts'),
  () => import('#src/accounts/settings/keys/ensure-settings-root.ts'),
  () => import('#src/core/publish/send-outbox.ts'),
  () => import('#src/community/page/column/channel-menu-items.tsx'),
  () => import('#src/community/page/column/community-menu.tsx'),
  () => import('#src/chat/composer/writing-tools.tsx'),
  () => import('#src/chat/composer/emoji-panel.tsx'),
  // What has to be waited for at its first opening shows a third of a second late, however soon it is there.
  async () => (await import('#src/chat/timeline/message/chat-message.tsx')).preloadMessageTools(),
  async () => (await import('#src/chat/conversation/conversation-thread.tsx')).ThreadPanel.preload(),
  async () => (await import('#src/community/page/column/channel-column.tsx')).CommunityMenu.preload(),
  async () => (await import('#src/community/page/column/channel-list.tsx')).ChannelMenuItems.preload(),
  async () => (await import('#src/community/page/page-header.tsx')).PaneTitle.preload(),
  async () => (await import('#src/settings/account-menu/account-switcher.tsx')).AccountMenu.preload(),
  () => import('#src/chat/timeline/message/menu/hover-bar.tsx'),
  () => import('#src/chat/timeline/message/menu/message-menus.tsx'),
  () => import('#src/shell/ui/point-menu-view.tsx'),
  () => import('#src/chat/timeline/message/menu/delete-dialog.tsx'),
  () => import('#src/chat/timeline/message/edit/message-edit-box.tsx'),
  // Without a network it is too late for what says that a message or a picture failed.
  () => import('#src/chat/timeline/message/failure-line.tsx'),
  () => import('#src/media/sources/media-fallback.tsx'),
  () => import('#src/chat/timeline/list/selection/quote-button.tsx'),
  () => import('#src/chat/timeline/message/reactions/reaction-popover.tsx'),
  () => import('./frequent-reactions.tsx'),
  () => import('#src/accounts/settings/settings-services.tsx'),
  () => import('#src/community/sync/send/writing.ts'),
  () => import('#src/community/page/state/community-upkeep.tsx'),
  () => import('#src/community/page/typing/send-typing-signal.ts'),
  () => import('#src/community/sync/history/history-walk.tsx'),
  () => import('#src/community/page/panes/pane-title.tsx'),
  () => import('#src/community/sync/view/reading/load-history.ts'),
  () => import('#src/community/sync/list/sync-community-list.ts'),
  () => import('#src/community/admin/guestbook/guestbook-join-retry.ts'),
  () => import('#src/community/sync/control/control-plane-sweep.tsx'),
];

/** Whoever needs one that did not come meets the failure again. */
export function loadActingParts(): void {
  for (const part of ACTING_PARTS) part().catch(() => {});
}
