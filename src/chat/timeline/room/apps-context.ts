// Starts mini-apps from messages and composers. One runs at a time on the whole device.
import { createContext } from 'react';
import type { ChatScope } from './chat-scope.ts';

/** What opens the file of an app. */
export interface AppEncryption {
  readonly key: string;
  readonly nonce: string;
  /** Hash of the file once it is opened. */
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
  /** Those who open the same session share its state. */
  readonly sessionId: string;
}

export interface MiniApps {
  readonly activeApp: ActiveMiniApp | undefined;
  /** Without a session the conversation has one for each type of app. */
  readonly launchApp: (scope: ChatScope, app: MiniApp, sessionId?: string) => void;
}

/** Without it apps can only be saved. */
export const AppsContext = createContext<MiniApps | undefined>(undefined);
