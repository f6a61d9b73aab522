import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, expect, test, vi } from 'vitest';
import type { EventTemplate } from '#src/core/contracts/events.ts';
import { installPhoneShell, type ScriptedPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { AndroidSigner } from './android-signer.ts';
import { SecretKeySigner } from './secret-key-signer.ts';

const key = generateSecretKey();
const template = { kind: 1, content: 'hello', tags: [], created_at: 1 };

let phone: ScriptedPhoneShell | undefined;
afterEach(() => phone?.remove());

test('AndroidSigner accepts a bare signature, and asks for the account only if it is unknown', async () => {
  const signer = new SecretKeySigner(key);
  const getPublicKeyOfApp = vi.fn<() => object>(() => ({ pubkey: getPublicKey(key) }));
  const setPackageName = vi.fn<(options: { packageName: string }) => void>();
  let sig: string | undefined;
  phone = installPhoneShell('android', {
    NostrSignerPlugin: { setPackageName, getPublicKey: getPublicKeyOfApp },
    SarvikSigner: {
      request: async ({ payload }: { payload: string }) => ({
        result: sig ?? (await signer.signEvent(JSON.parse(payload) as EventTemplate)).sig,
      }),
    },
  });
  const known = new AndroidSigner('app.signer', getPublicKey(key));
  expect(await known.signEvent(template)).toEqual(
    await signer.signEvent(template).then((event) => ({ ...event, sig: expect.any(String) })),
  );
  expect([setPackageName.mock.calls, getPublicKeyOfApp.mock.calls]).toEqual([[[{ packageName: 'app.signer' }]], []]);

  const unknown = new AndroidSigner('app.signer');
  expect([await unknown.getPublicKey(), await unknown.getPublicKey()]).toEqual(Array(2).fill(getPublicKey(key)));
  expect(getPublicKeyOfApp).toHaveBeenCalledOnce();

  sig = '0'.repeat(128);
  await expect(known.signEvent(template)).rejects.toThrow('Your signer signed something else');
});

test('getSignerApps rejects on platforms other than Android', async () => {
  await expect(AndroidSigner.getSignerApps()).rejects.toMatchObject({ code: 'ANDROID_ONLY' });
});
