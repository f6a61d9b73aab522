import { Suspense } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useThemePreview } from '#src/shell/theme/theme-preview.ts';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';

const ThemePreviewBar = lazyPart(
  'elsewhere',
  async () => (await import('#src/shell/theme/theme-preview-bar.tsx')).ThemePreviewBar,
);

/** Below the page, while somebody's theme is tried on. */
export function ThemePreview() {
  const self = useCurrentUser().user?.pubkey;
  const preview = useThemePreview();
  return (
    preview && (
      <Suspense>
        <ThemePreviewBar self={self} copyMedia={refuseCopy} />
      </Suspense>
    )
  );
}

/** Nothing can put files onto media servers yet. The bar then says that the theme keeps its link. */
const refuseCopy = () => Promise.reject(new Error());
