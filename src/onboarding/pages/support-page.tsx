import { APP_NAME, SUPPORT_EMAIL } from '#src/core/config/build-config.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { LegalPage, LegalSection } from './legal-page.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'supportPage.title', defaultMessage: 'Help & Support' },
  contact: { id: 'supportPage.contact.heading', defaultMessage: 'Contact Us' },
  contactBody: {
    id: 'supportPage.contact.body',
    defaultMessage:
      'Questions, problems, feedback or something to report? Write to the people who make {appName} at {mail}.',
  },
  reporting: {
    id: 'supportPage.contact.reporting',
    defaultMessage:
      "When reporting abuse, include the person's profile ID and, if you can, a screenshot or a link to the message.",
  },
  safety: { id: 'supportPage.safety.heading', defaultMessage: 'Staying Safe' },
  safetyIntro: {
    id: 'supportPage.safety.intro',
    defaultMessage: 'Every message and profile has tools for dealing with unwanted content:',
  },
  account: { id: 'supportPage.account.heading', defaultMessage: 'Your Account' },
  accountBody: {
    id: 'supportPage.account.body',
    defaultMessage:
      'Your account is a secret key that nobody can recover for you. Back it up from Settings › Keys. To end the account, use Settings › Delete account.',
  },
  policies: { id: 'supportPage.policies.heading', defaultMessage: 'Policies' },
  policiesBody: {
    id: 'supportPage.policies.body',
    defaultMessage: 'Read the <terms>Terms of Service</terms> and the <privacy>Privacy Policy</privacy>.',
  },
});
const TOOLS = messageDescriptorMap({
  report: {
    id: 'supportPage.safety.report',
    defaultMessage:
      '<b>Report</b> a message or a person from its menu. In a community the report goes to its moderators.',
  },
  block: {
    id: 'supportPage.safety.block',
    defaultMessage:
      '<b>Block</b> a person everywhere in {appName}. They are never told. The list is under Settings › Blocked people.',
  },
  hide: { id: 'supportPage.safety.hide', defaultMessage: '<b>Hide</b> a single message from your view at once.' },
  mute: { id: 'supportPage.safety.mute', defaultMessage: '<b>Mute</b> words under Settings › Muted words.' },
});

export function SupportPage() {
  const { formatMessage } = useAppIntl();
  const mail = <a href={`mailto:${SUPPORT_EMAIL}`}>{SUPPORT_EMAIL}</a>;
  return (
    <LegalPage title={formatMessage(MESSAGES.title)}>
      {SUPPORT_EMAIL && (
        <LegalSection heading={formatMessage(MESSAGES.contact)}>
          <p>
            <AppMessage {...MESSAGES.contactBody} values={{ appName: APP_NAME, mail }} />
          </p>
          <p>{formatMessage(MESSAGES.reporting)}</p>
        </LegalSection>
      )}
      <LegalSection heading={formatMessage(MESSAGES.safety)}>
        <p>{formatMessage(MESSAGES.safetyIntro)}</p>
        <ul>
          {Object.values(TOOLS).map((tool) => (
            <li key={tool.id}>
              <AppMessage {...tool} values={{ appName: APP_NAME, b: (parts) => <b>{parts}</b> }} />
            </li>
          ))}
        </ul>
      </LegalSection>
      <LegalSection heading={formatMessage(MESSAGES.account)}>
        <p>{formatMessage(MESSAGES.accountBody)}</p>
      </LegalSection>
      <LegalSection heading={formatMessage(MESSAGES.policies)}>
        <p>
          <AppMessage
            {...MESSAGES.policiesBody}
            values={{
              terms: (parts) => <Link to="/terms">{parts}</Link>,
              privacy: (parts) => <Link to="/privacy">{parts}</Link>,
            }}
          />
        </p>
      </LegalSection>
    </LegalPage>
  );
}
