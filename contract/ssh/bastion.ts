import type { HTTPHeader, ProxyType } from './connection.ts';

export interface BastionCalls {
  /**
   * The text of a 2xx answer: another program's, so that it may be no JSON at all. Any other answer rejects with its
   * `status`. The path carries its query; the body is "" when there is none.
   */
  zorvaneRequest(access: BastionAccess, method: 'GET' | 'POST', path: string, body: string): Promise<string>;
}

export interface BastionAccess {
  baseUrl: string;
  token: string;
  basicAuthEnabled: boolean;
  basicAuthUsername: string;
  basicAuthPassword: string;
  insecureSkipVerify: boolean;
  mtlsEnabled: boolean;
  /** Client certificate, PKCS #12 in base64. */
  mtlsP12Data: string;
  mtlsP12Password: string;
  upstreamProxyEnabled: boolean;
  upstreamProxyType: ProxyType;
  upstreamProxyAddress: string;
  upstreamProxyPort: number;
  upstreamProxyUsername: string;
  upstreamProxyPassword: string;
  /** Their values are secrets. */
  customHeaders: HTTPHeader[];
}

/** What an instance answers, by method and path. Any field may be missing: it is another program's answer. */
export interface BastionAnswers {
  'GET /api/portal/assets/tree': Partial<BastionAssetNode>[];
  'GET /api/portal/snippets': Partial<BastionSnippet>[];
  'GET /api/portal/access-authorizations/status': { required?: boolean; authorized?: boolean };
  'POST /api/portal/access-authorizations': { authorizeUrl?: string };
  'GET /api/account/info': { username?: string; email?: string };
  'POST /api/account/ssh-keys': { fingerprint?: string; name?: string };
}

/** What the requests with a body send. */
export interface BastionBodies {
  'POST /api/portal/access-authorizations': {
    assetId: string;
    protocol: 'ssh';
    callback: string;
    state: string;
  };
  'POST /api/account/ssh-keys': { name: string; publicKey: string };
}

export interface BastionAssetNode {
  key: string;
  title: string;
  /** Absent for an asset. */
  children?: BastionAssetNode[];
  isLeaf: boolean;
  extra: BastionAssetFacts;
}

export interface BastionAssetFacts {
  protocol: string;
  logo: string;
  /** Host, or host and port joined by a colon; for display only. */
  network: string;
  username: string;
  remark: string;
  status: string;
  wolEnabled: boolean;
  restrictedShell: boolean;
}

export interface BastionSnippet {
  id: string;
  name: string;
  content: string;
  visibility: string;
  createdBy: string;
  createdAt: number;
}
