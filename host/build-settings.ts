import type { BuildSettings } from '#contract/platform/device.ts';
import packageFile from '#package.json' with { type: 'json' };

/** Whoever runs the services fills in their addresses. An empty one means "not set up": nothing is sent. */
export const buildSettings: BuildSettings = {
  appVersion: packageFile.version,
  buildNumber: '1',
  androidUpdateBaseUrl: '',
  accountServiceUrl: '',
  accountServiceMirrorUrl: '',
  accountIssuerUrl: '',
  accountSnapshotKey: '',
  aiServiceUrl: '',
  aiPortalUrl: '',
  aiBillingUrl: '',
  websiteUrl: '',
  termsOfUseUrl: '',
};
