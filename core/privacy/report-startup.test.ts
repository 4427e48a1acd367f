import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { getJSONValue, setJSONValue } from '#core/database/json-values.ts';
import { openVelmoraDatabase } from '#core/database/velmora-database.ts';
import { subscribeLocalDataChanges } from '#core/local-data/local-change-events.ts';
import { createHostCore } from '#host/create-host-core.ts';
import { connectDirectly } from '#host/direct-connection.ts';
import { createPlatform } from '#platform/host-platform.ts';
import { withoutPage } from '#platform/no-page.ts';
import { installPlatform } from '#platform/platform.ts';
import { getPrivacySettings, saveTelemetryEnabled } from './privacy-settings.host.ts';
import { reportStartup } from './report-startup.ts';

test('a start is reported with four facts, and not at all once the user says so', async () => {
  process.env.VELMORA_KEYRING = '0';
  const reports: object[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    reports.push(JSON.parse(body));
    response.end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const folder = mkdtempSync(join(tmpdir(), 'velmora-telemetry-'));
  const telemetryUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const core = await createHostCore({ dataFolder: folder, build: { telemetryUrl } });
  installPlatform(createPlatform(connectDirectly(core), withoutPage()));

  await reportStartup();
  await reportStartup();
  const report = {
    deviceId: expect.any(String),
    appVersion: '1.0.0',
    os: process.platform,
    arch: process.arch,
  };
  expect(reports).toEqual([report, reports[0]]);

  const changed = vi.fn();
  subscribeLocalDataChanges(changed);
  const database = await openVelmoraDatabase();
  await setJSONValue(database, 'settings_shared', { privacy: { telemetryEnabled: 'no', later: 1 } });
  expect(await getPrivacySettings()).toEqual({ telemetryEnabled: true, later: 1 });
  await saveTelemetryEnabled(true);
  expect(changed).not.toHaveBeenCalled();
  await saveTelemetryEnabled(false);
  expect(changed).toHaveBeenCalledOnce();
  expect(await getJSONValue(database, 'settings_shared', {})).toMatchObject({
    privacy: { telemetryEnabled: false, later: 1 },
  });
  await reportStartup();
  expect(reports).toHaveLength(2);

  await core.close();
  server.close();
  rmSync(folder, { recursive: true });
});
