import { APP_NAME } from '#src/core/config/build-config.ts';
import { isKlipyConfigured } from '#src/chat/composer/gifs/klipy.ts';
import { translate } from '#src/i18n/translate.ts';
import { LegalPage, LegalSection } from './legal-page.tsx';

const TITLE = { id: 'privacyPolicyPage.title', defaultMessage: 'Privacy Policy' };

/** Not translated, because only the original language is binding. */
export const PrivacyPolicyPage = () => (
  <LegalPage title={translate(TITLE)} updated="January 2, 2027">
    <LegalSection heading="Overview">
      <p>
        {APP_NAME} has no server that knows you. What you do happens on your device and on relays and servers that
        others run, some of which you choose.
      </p>
    </LegalSection>
    <LegalSection heading="How Nostr Works">
      <p>
        Your profile and other public posts are signed with your key and kept on relays, where anybody can read and copy
        them. Messages in encrypted communities can be read only by their members.
      </p>
    </LegalSection>
    <LegalSection heading="Data We Collect">
      <p>We collect nothing. These exist because the program needs them:</p>
      <ul>
        <li>
          <b>Public key:</b> names your account to everybody.
        </li>
        <li>
          <b>Relay connections:</b> relays see your network address, and when you read and write.
        </li>
        <li>
          <b>Local storage:</b> your settings and what you have read are kept on your device.
        </li>
        <li>
          <b>Published events:</b> what you publish stays on relays until they delete it.
        </li>
      </ul>
    </LegalSection>
    <LegalSection heading="Private Keys">
      <p>Your secret key never leaves your device unless you save or copy it yourself. We can’t see or recover it.</p>
    </LegalSection>
    <LegalSection heading="Direct Messages">
      <p>They are encrypted. Relays see that something was sent, and when, though not what it says.</p>
    </LegalSection>
    <LegalSection heading="File Uploads">
      <p>
        Files go to media servers. Those of encrypted chats are encrypted before they leave your device; profile
        pictures are public. The place where a photo was taken is removed first.
      </p>
    </LegalSection>
    <LegalSection heading="Voice Calls">
      <p>A voice server passes the sound on and sees the addresses of those who take part.</p>
    </LegalSection>
    <LegalSection heading="Analytics">
      <p>
        We have none: no tracking, no advertising, no statistics about you.
        {isKlipyConfigured() &&
          ' The GIF search provider is told which GIFs you choose, under a lasting id of this device.'}
      </p>
    </LegalSection>
    <LegalSection heading="Third-Party Services">
      <ul>
        <li>
          <b>Nostr relays</b> see what you ask them for and what you publish.
        </li>
        <li>
          <b>Blossom servers</b> see which files you upload and load.
        </li>
        <li>
          <b>LiveKit voice servers</b> see who is in a call.
        </li>
        <li>
          <b>NIP-05 providers</b> see that somebody looks up an address of theirs.
        </li>
        <li>
          <b>The link-preview service</b> sees the addresses of pages that are shown as cards.
        </li>
        <li>
          <b>The push gateway</b> sees that something has arrived for you and whether it is a call, but not what it
          says.
        </li>
        <li>
          <b>The GIF search provider</b> sees what you search for.
        </li>
      </ul>
    </LegalSection>
    <LegalSection heading="Data Removal">
      <p>
        You can ask relays to delete everything of yours with the request to vanish (NIP-62). Deleting the account from
        Settings also wipes this device. Nobody can force every relay to obey.
      </p>
    </LegalSection>
    <LegalSection heading="Changes to This Policy">
      <p>It can change. The date at the top says when it last did.</p>
    </LegalSection>
  </LegalPage>
);
