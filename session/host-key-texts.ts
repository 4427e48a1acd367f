import type { TextPath } from '#core/localization/text-key.ts';
import type { SSHHostKeyDetails } from './engine-client/connect-errors.ts';

/** How the user is asked whether a server's key is to be trusted. */
export const hostKeyTexts = ({ code, previousFingerprintSHA256 }: SSHHostKeyDetails) =>
  code === 'ssh_host_key_changed' ? changed : previousFingerprintSHA256 ? knownElsewhere : first;

interface HostKeyTexts
  extends Record<'title' | 'notice' | 'description' | 'accept' | 'acceptLabel', TextPath<'terminal'>> {
  /** He has accepted another key for this address. */
  isWarning: boolean;
}

const first = {
  title: 'hostKey.confirmTitle',
  notice: 'hostKey.firstConnection',
  description: 'hostKey.firstDescription',
  accept: 'hostKey.trust',
  acceptLabel: 'hostKey.trustLabel',
  isWarning: false,
} as const satisfies HostKeyTexts;

/** The other key belongs to another way there. */
const knownElsewhere = {
  ...first,
  notice: 'hostKey.otherWayWarning',
  description: 'hostKey.otherWayDescription',
  isWarning: true,
} as const satisfies HostKeyTexts;

const changed = {
  title: 'hostKey.changedTitle',
  notice: 'hostKey.changedWarning',
  description: 'hostKey.changedDescription',
  accept: 'hostKey.replace',
  acceptLabel: 'hostKey.replaceLabel',
  isWarning: true,
} as const satisfies HostKeyTexts;
