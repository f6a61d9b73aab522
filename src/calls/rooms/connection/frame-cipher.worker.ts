// Encrypts and decrypts a call's media. Imported before the cipher, whose listeners must run after these.
import './require-encryption.ts';
import 'livekit-client/e2ee-worker';
