import { APP_NAME, SUPPORT_EMAIL } from '#src/core/config/build-config.ts';
import { translate } from '#src/i18n/translate.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { LegalPage, LegalSection } from './legal-page.tsx';

const TITLE = { id: 'termsPage.title', defaultMessage: 'Terms of Service' };

/** Not translated, because only the original language is binding. */
export const TermsPage = () => (
  <LegalPage title={translate(TITLE)} updated="December 23, 2026">
    <LegalSection heading="What These Terms Are">
      <p>
        {APP_NAME} is a program with which you talk to others over servers that many people run. By using it you agree
        to what stands here. If you don’t agree, don’t use it.
      </p>
    </LegalSection>
    <LegalSection heading="Your Account">
      <p>
        Your account is a secret key on your device. Only you have it, and nobody can reset or recover it. You are
        responsible for keeping it safe, and for what is done with it.
      </p>
    </LegalSection>
    <LegalSection heading="Acceptable Use">
      <p>There is no tolerance for objectionable content or abusive people. You may not use {APP_NAME} to:</p>
      <ul>
        <li>share material that sexualises or harms children;</li>
        <li>threaten, harass or stalk anybody, or call for violence;</li>
        <li>attack people for who they are;</li>
        <li>publish private facts or pictures of others without their consent;</li>
        <li>send spam, defraud people or spread harmful software;</li>
        <li>break the law, or help others to break it.</li>
      </ul>
    </LegalSection>
    <LegalSection heading="Content, Moderation, and Your Tools">
      <p>
        What people write belongs to them. You can delete your own messages, hide others, block people, mute words and
        report what breaks these terms. The moderators of a community can remove messages and members, and whoever runs
        a server can refuse to carry content.
      </p>
    </LegalSection>
    <LegalSection heading="No Warranty">
      <p>{APP_NAME} comes as it is. Nobody promises that it always works or that nothing is ever lost.</p>
    </LegalSection>
    <LegalSection heading="Limitation of Liability">
      <p>
        As far as the law allows, the makers of {APP_NAME} are not liable for damage that comes from using it, or from
        what others do with it.
      </p>
    </LegalSection>
    <LegalSection heading="Third-Party Services">
      <p>Relays, media servers and other services have operators and terms of their own.</p>
    </LegalSection>
    <LegalSection heading="Changes to These Terms">
      <p>These terms can change. The date at the top says when they last did.</p>
    </LegalSection>
    <LegalSection heading="Contact & Reporting">
      <p>
        Use Report, which every message and profile has
        {SUPPORT_EMAIL && (
          <>
            , or write to <a href={`mailto:${SUPPORT_EMAIL}`}>{SUPPORT_EMAIL}</a>
          </>
        )}
        . More is under <Link to="/support">Help & Support</Link>.
      </p>
    </LegalSection>
  </LegalPage>
);
