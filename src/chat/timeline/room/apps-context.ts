// Launches mini-apps from messages and composers. Only one runs at a time on the device.
import { createContext } from 'react';
import type { ChatScope } from './chat-scope.ts';

/** The keys to decrypt an app's file. */
export interface AppEncryption {
  readonly key: string;
  readonly nonce: string;
  /** Hash of the decrypted file. */
  readonly ox?: string | undefined;
}

export type MiniApp =
  | {
      readonly type: 'webxdc';
      readonly url: string;
      readonly name?: string | undefined;
      readonly encryption?: AppEncryption | undefined;
    }
  /** A video that people watch together. */
  | { readonly type: 'youtube' };

export interface ActiveMiniApp {
  readonly scope: ChatScope;
  readonly app: MiniApp;
  /** People in the same session share the app's state. */
  readonly sessionId: string;
}

export interface MiniApps {
  readonly activeApp: ActiveMiniApp | undefined;
  /** Without a session id, the conversation's default session for this type of app is used. */
  readonly launchApp: (scope: ChatScope, app: MiniApp, sessionId?: string) => void;
}

/** Undefined if apps can't run here but only be saved. */
export const AppsContext = createContext<MiniApps | undefined>(undefined);
