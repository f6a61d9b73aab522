import { HasPageContext } from '#src/shell/routes/built-pages.ts';
import { SettingsPage, type SettingsPageProps } from '#src/settings/page/settings-page.tsx';
import { isPageBuilt, type PageName } from './pages.ts';

const PAGE_AT: Readonly<Record<string, PageName>> = {
  '/changelog': 'ChangelogPage',
  '/dm': 'DMsPage',
  '/downloads': 'DownloadsPage',
  '/privacy': 'PrivacyPolicyPage',
  '/support': 'SupportPage',
  '/terms': 'TermsPage',
};

/** The settings, which leave out what leads to pages that are not there yet. */
export const SettingsWithPages = (props: SettingsPageProps) => (
  <HasPageContext value={hasPage}>
    <SettingsPage {...props} />
  </HasPageContext>
);

function hasPage(address: string): boolean {
  const name = PAGE_AT[address];
  return !name || isPageBuilt(name);
}
