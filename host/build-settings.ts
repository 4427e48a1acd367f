import { readFileSync } from 'node:fs';
import type { BuildSettings } from '#contract/platform/device.ts';
import packageFile from '#package.json' with { type: 'json' };

type Services = Omit<BuildSettings, 'appVersion' | 'buildNumber'>;

const noServices: Services = {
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
  issuesUrl: '',
  telemetryUrl: '',
};

/** Whoever runs the services names a file with their addresses. */
export const buildSettings: BuildSettings = {
  appVersion: packageFile.version,
  buildNumber: '1',
  ...noServices,
  ...(process.env.VELMORA_SERVICES && readServices(process.env.VELMORA_SERVICES)),
};

function readJSON(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    throw new Error(`VELMORA_SERVICES names ${file}, which can't be read: ${(error as Error).message}`);
  }
}

function readServices(file: string): Partial<Services> {
  const services = readJSON(file);
  for (const [name, value] of Object.entries(services ?? {})) {
    if (!(name in noServices) || typeof value !== 'string')
      throw new Error(`${file} holds "${name}", which is no address of a service that Velmora knows.`);
  }
  return services as Partial<Services>;
}
