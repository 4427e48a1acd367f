import { AppError } from '#core/errors/app-error.ts';
import { platform } from '#platform/platform.ts';

/** Whether this build knows an account service. Without one nobody can sign in. */
export const isOfficialAccountAvailable = (): boolean => {
  const { accountServiceUrl, accountIssuerUrl } = platform().build;
  return accountServiceUrl !== '' && accountIssuerUrl !== '';
};

export const officialIdentityIssuer = (): string => setting('accountIssuerUrl');

export const officialServiceURL = (): string => setting('accountServiceUrl');

/** The preferred one first. */
export const accountApiOrigins = (): string[] =>
  [officialServiceURL(), platform().build.accountServiceMirrorUrl].filter(Boolean);

function setting(name: 'accountIssuerUrl' | 'accountServiceUrl'): string {
  const value = platform().build[name];
  if (!value) throw new AppError('errors:account.notSetUp');
  return value;
}
