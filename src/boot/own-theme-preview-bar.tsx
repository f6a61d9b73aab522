import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useCopyToMediaServers } from '#src/media/upload/use-upload-file.ts';
import { ThemePreviewBar } from '#src/shell/theme/theme-preview-bar.tsx';

/** Lets the signed-in account copy a theme's background to its own media servers. */
export const OwnThemePreviewBar = () => (
  <ThemePreviewBar self={useCurrentUser().user?.pubkey} copyMedia={useCopyToMediaServers()} />
);
