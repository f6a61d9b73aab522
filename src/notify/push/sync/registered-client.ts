import { isUnknownClientError, type PushRegistration, type PushServiceClient } from '../service/push-service-client.ts';
import type { PushServiceSubscription } from '../watches/types.ts';

export type PushBackend = Pick<PushServiceClient, 'create' | 'delete' | 'set'>;

/** Registers with the push service only when the registration has changed, or when the service has forgotten it. */
export class RegisteredClient {
  readonly #client: PushBackend;
  #registered: string | undefined;

  constructor(client: PushBackend) {
    this.#client = client;
  }

  async set(registration: PushRegistration, subscriptions: readonly PushServiceSubscription[]): Promise<void> {
    if (this.#registered !== JSON.stringify(registration)) await this.#create(registration);
    try {
      await this.#client.set(subscriptions);
    } catch (error) {
      if (!isUnknownClientError(error)) throw error;
      await this.#create(registration);
      await this.#client.set(subscriptions);
    }
  }

  async clear(): Promise<void> {
    this.#registered = undefined;
    await this.#client.delete();
  }

  async #create(registration: PushRegistration): Promise<void> {
    await this.#client.create(registration);
    this.#registered = JSON.stringify(registration);
  }
}
