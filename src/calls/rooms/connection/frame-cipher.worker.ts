// Encrypts and decrypts what a call sends and receives.
// Before the cipher, which must hear of each track after it.
import './require-encryption.ts';
import 'livekit-client/e2ee-worker';
