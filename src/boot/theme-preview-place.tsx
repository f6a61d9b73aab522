import { Suspense } from 'react';
import { useThemePreview } from '#src/shell/theme/theme-preview.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const OwnThemePreviewBar = lazyPart(
  'elsewhere',
  async () => (await import('./own-theme-preview-bar.tsx')).OwnThemePreviewBar,
);

/** Shown below the page while the user previews a theme. */
export function ThemePreview() {
  const preview = useThemePreview();
  return (
    preview && (
      <Suspense>
        <OwnThemePreviewBar />
      </Suspense>
    )
  );
}
