import type { Unlisten } from '#contract/listen.ts';

export interface SignInBrowser {
  /**
   * Opens the page and waits until it leads to the redirect address with this state. Rejects when the page can't be
   * opened. The signal ends the waiting with "dismiss".
   */
  open(url: string, redirectUri: string, state: string, signal?: AbortSignal): Promise<SignInResult>;
  /** Stands for the "velmoraapp://" address throughout a sign-in, token exchange and snapshot check included. */
  returnAddress(route: 'authorize' | 'zorvane-authorize'): string;
}

/** "cancel": the user gave up. "dismiss": the app closed the page. */
export type SignInResult = { type: 'success'; url: string } | { type: 'cancel' | 'dismiss' | 'error' };

export interface InAppBrowser {
  /** Resolves when the user comes back. Rejects when the page can't be opened. */
  open(url: string): Promise<void>;
}

/** A link that opens the app from outside. */
export type DeepLink = { route: 'active-terminal' };

export interface DeepLinks {
  /** The link that opened the app goes to the first listener. */
  listen(listener: (link: DeepLink) => void): Unlisten;
}

/** Requests to other servers, which the page itself may not reach. */
export interface HTTPClient {
  /** Rejects only when no answer came. */
  request(request: HTTPRequest, signal?: AbortSignal): Promise<HTTPAnswer>;
}

export interface HTTPRequest {
  method: 'GET' | 'POST';
  url: string;
  headers?: Record<string, string>;
  body?: string;
  timeoutMs: number;
  /** In bytes, as it is unpacked; 1 MB if not said. */
  largestAnswer?: number;
  /** "manual" answers with the redirect itself. To "follow" takes the headers along, whoever is there: never with a key. */
  redirect: 'follow' | 'manual';
}

export interface HTTPAnswer {
  status: number;
  /** Names in lower case. */
  headers: Record<string, string>;
  body: string;
}
