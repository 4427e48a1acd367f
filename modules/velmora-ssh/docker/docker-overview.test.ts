import { expect, test } from 'vitest';
import { dockerOverview } from './docker-overview.ts';

const a = 'a'.repeat(64);
const b = 'b'.repeat(64);
const c = 'c'.repeat(64);
const labels = (service: string) =>
  JSON.stringify({
    'com.docker.compose.project': 'shop',
    'com.docker.compose.service': service,
    'com.docker.compose.oneoff': 'False',
    'com.docker.compose.project.working_dir': '/srv/my shop',
    'com.docker.compose.project.config_files': '/srv/my shop/compose.yaml,/srv/my shop/compose.prod.yaml',
  });

/** What Docker 27 prints; the lab's engine leaves much of it empty. */
const recorded = [
  `{"Client":{"Version":"27.3.1","ApiVersion":"1.47"},"Server":{"Platform":{"Name":"Docker Engine - Community"},"Version":"27.3.1","ApiVersion":"1.47","MinAPIVersion":"1.24","Os":"linux","Arch":"amd64"}}
`,
  '2.29.7',
  `{"id":"${c}","image":"redis:7","status":"Restarting (1) 5 seconds ago","createdAt":"2024-11-02 10:11:12 +0100 CET","ports":"","networks":"shop_default"}
{"id":"${a}","image":"nginx:1.27","status":"Up 3 hours (healthy)","createdAt":"2024-11-02 10:11:12 +0100 CET","ports":"0.0.0.0:8080-\\u003e80/tcp, [::]:8080-\\u003e80/tcp","networks":"proxy,shop_default"}
{"id":"${b}","image":"${a.slice(0, 12)}","status":"Up 3 hours","createdAt":"2024-11-02 10:11:12 +0100 CET","ports":"","networks":"host"}
`,
  `{"id":"${c}","name":"/shop-cache-1","imageId":"sha256:${c}","state":"restarting","labels":${labels('cache')}}
{"id":"${a}","name":"/shop-web-1","imageId":"sha256:${a}","state":"running","labels":${labels('web')}}
`,
  `{"id":"sha256:${a}","repository":"nginx","tag":"1.27","size":"192MB","createdAt":"2024-10-02 18:55:35 +0200 CEST"}
{"id":"sha256:${b}","repository":"\\u003cnone\\u003e","tag":"\\u003cnone\\u003e","size":"1.2GB","createdAt":"2024-10-01 18:55:35 +0200 CEST"}
`,
  '{"name":"shop_data","driver":"local","scope":"local","mountpoint":"/var/lib/docker/volumes/shop_data/_data"}\n',
  '',
  `{"id":"${b}","name":"none","driver":"null","scope":"local","internal":"false"}
{"id":"${a}","name":"backend","driver":"bridge","scope":"local","internal":"true"}
`,
];

test("reads Docker's own answers", async () => {
  // One container was removed between two questions, which Docker reports as an error.
  const answer = { stdout: recorded.join('\0'), stderr: 'Error response from daemon: ...', exitCode: 0 };
  expect(await dockerOverview(answer)).toMatchObject({
    status: {
      available: true,
      dockerVersion: '27.3.1',
      apiVersion: '1.47',
      composeVersion: '2.29.7',
      message: '',
    },
    composeProjects: [
      {
        status: 'partial',
        workingDir: '/srv/my shop',
        configFiles: ['/srv/my shop/compose.yaml', '/srv/my shop/compose.prod.yaml'],
        services: [
          { name: 'cache', status: 'restarting' },
          { name: 'web', status: 'running' },
        ],
      },
    ],
    standaloneContainers: [],
    containers: [
      { name: 'shop-cache-1' },
      {
        name: 'shop-web-1',
        status: 'Up 3 hours (healthy)',
        createdAt: Date.UTC(2024, 10, 2, 9, 11, 12),
        ports: '0.0.0.0:8080->80/tcp, [::]:8080->80/tcp',
        networks: ['proxy', 'shop_default'],
      },
    ],
    images: [
      { repository: '<none>', usedBy: [] },
      { repository: 'nginx', usedBy: ['shop-web-1'] },
    ],
    volumes: [{ name: 'shop_data', inUse: true }],
    networks: [
      { name: 'backend', internal: true },
      { name: 'none', internal: false },
    ],
  });
});

test('shows texts, whatever stands in their place', async () => {
  const rows = (...values: object[]) => values.map((value) => JSON.stringify(value)).join('\n');
  const odd = { image: null, status: {}, createdAt: 7, ports: [], networks: null };
  const answer = [
    recorded[0],
    '',
    rows({ id: a, ...odd }),
    rows({ id: a, name: null, imageId: 1, state: [], labels: { 'com.docker.compose.project': {} } }),
    ...['', '', '', ''],
  ].join('\0');
  const { containers } = await dockerOverview({ stdout: answer, stderr: '', exitCode: 0 });
  expect(containers).toMatchObject([
    {
      image: '',
      status: '',
      createdAt: 0,
      ports: '',
      networks: [],
      name: '',
      state: '',
      composeProject: '',
    },
  ]);
  const broken = dockerOverview({ stdout: `${recorded[0]}\0\0{"id":`, stderr: '', exitCode: 0 });
  await expect(broken).rejects.toThrow("answer can't be read");
});
