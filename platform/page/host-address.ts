import { hostAddress, pageKeyName } from '#contract/host-addresses.ts';

const withKey = (path: string, parameters: Record<string, string> = {}): URL => {
  const url = new URL(path, location.origin);
  url.search = String(new URLSearchParams({ ...parameters, key: localStorage.getItem(pageKeyName) ?? '' }));
  return url;
};

export function linkAddress(): string {
  const url = withKey(hostAddress.link);
  url.protocol = location.protocol.replace('http', 'ws');
  return url.href;
}

export const fileAddress = (uri: string): string => withKey(hostAddress.file, { uri }).href;

export const signInReturnAddress = (route: string): string =>
  new URL(hostAddress.signInReturn + route, location.origin).href;
