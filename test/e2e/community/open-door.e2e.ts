// The invite link named in the settings lets everybody in, and survives key changes.
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { test } from 'vitest';
import { openMemberPages } from '../support/member-pages.ts';
import { enterKey, openLogin, signIn } from '../support/steps.ts';
import { ban, say } from '../support/walk-road.ts';

const { arrive, openPage } = openMemberPages({ inOwnCommunity: true });

/**
 * Each call makes another account, so no newcomer is known to the community beforehand.
 */
const newKey = () => nsecEncode(generateSecretKey());

async function changeKeys(owner: Page, warning?: string): Promise<void> {
  await owner.getByRole('button', { name: /Community menu/ }).click();
  await owner.getByRole('button', { name: 'Change community keys' }).click();
  const dialog = owner.getByRole('dialog', { name: /keys/ });
  // The warning is looked for before the button is pressed, because the dialog goes away with the
  // change. Without the argument, nothing is checked about warnings.
  if (warning) await dialog.getByText(warning).waitFor();
  await dialog.getByRole('button', { name: 'Change keys' }).click();
  await dialog.waitFor({ state: 'detached' });
}

async function welcomeNewcomer(owner: Page, text: string): Promise<void> {
  const newcomer = await openPage();
  await signIn(newcomer, newKey());
  await say(text, newcomer, owner);
  await say(`Welcome! ${text}`, owner, newcomer);
}

test('newcomers can still join and chat after a change of keys and after a ban', async () => {
  const owner = await arrive('owner');
  await changeKeys(owner);
  await welcomeNewcomer(owner, 'I am the first.');

  await ban(owner, 'Greta');
  await welcomeNewcomer(owner, 'I am the second.');

  // Greta could also come back by the link.
  await changeKeys(owner, "Newcomers can't come in until the settings name a new one.");
  const late = await openPage();
  // The steps are taken one by one instead of with `signIn`, since this attempt is expected to end
  // at a notice and not in the chat.
  await openLogin(late);
  await enterKey(late, newKey());
  await late.getByText('Joining OSTREL is temporarily unavailable.').waitFor();
});
