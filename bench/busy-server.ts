/*
 * Plays a crowded server for the tools. The scripted server hands each channel to `answerTool`,
 * which reads the whole script from its input, and `answerTo` picks the made-up output by words
 * that occur in it. The output is computed from indexes alone, so every run gets the same data.
 */
import type { ServerChannel } from 'ssh2';
import { startScriptedServer } from '#lab/scripted-server.ts';

/** Answers the tools like a server with 20,000 processes and 500 containers, which no bench could start. */
export const startBusyServer = () => startScriptedServer({ run: answerTool });

function answerTool(channel: ServerChannel): void {
  let script = '';
  channel.on('data', (data: Buffer) => {
    script += data;
  });
  // The script may come in several pieces, so it is judged only when the input ends. The exit code
  // must be sent before the channel is ended.
  channel.on('end', () => {
    const start = '\x1eanswer\n';
    channel.stderr.write(start);
    channel.write(start + answerTo(script));
    channel.exit(0);
    channel.end();
  });
}

function answerTo(script: string): string {
  // The first match wins, so a script with both `docker version` and `docker ps` gets the full
  // answer. An unknown script gets no output, but still succeeds.
  if (script.includes('/proc/self/stat')) return processes(20_000);
  if (script.includes('docker version')) return docker();
  return script.includes('docker ps') ? containers.map(listed).join('\n') : '';
}

function processes(count: number): string {
  const pids = Array.from({ length: count }, (_, index) => index + 10);
  const clock = 500_000;
  // Pid 10 becomes `worker-10` with 70 and 30 ticks of processor time and a start at tick 200.
  const stat = (pid: number) =>
    `${pid} (worker-${pid % 97}) S 1 1 1 0 -1 0 0 0 0 0 ${pid * 7} ${pid * 3} 0 0 20 0 1 0 ${pid * 20} 9000000 900 ${'0 '.repeat(15).trim()}`;
  return [
    ...['2', 'linux', 'boot', `${clock} 0`, '1700000000', '100', '64000000', 'root:x:0:0'],
    pids
      .map((pid) => `${pid}/status:Uid:\t0\t0\n${pid}/status:VmRSS:\t${(pid * 7919) % 900_000} kB`)
      .join('\n'),
    pids.map(stat).join('\n'),
    '',
  ].join('\0');
}

const containers = Array.from({ length: 500 }, (_, index) => ({
  id: index.toString(16).padStart(64, '0'),
  name: `/worker-${index}`,
}));

const listed = ({ id }: { id: string }) =>
  JSON.stringify({
    id,
    image: 'registry.example/team/worker:2024.11',
    status: 'Up 3 hours (healthy)',
    createdAt: '2024-11-02 10:11:12 +0100 CET',
    ports: '0.0.0.0:8080->80/tcp',
    networks: 'backend',
  });

/**
 * The parts are told apart only by their place between the NUL characters, so the empty ones at
 * the end must stay.
 */
const docker = (): string =>
  [
    '{"Client":{"Version":"27.3.1"},"Server":{"Version":"27.3.1"}}\n',
    '2.29.7',
    containers.map(listed).join('\n'),
    containers
      .map(({ id, name }) => JSON.stringify({ id, name, imageId: 'sha256:1', state: 'running', labels: {} }))
      .join('\n'),
    ...['', '', '', ''],
  ].join('\0');
