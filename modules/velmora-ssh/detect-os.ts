import type { Connection } from './connection/connection.ts';
import { runCommand } from './run-command.ts';
import { answerMark, printMark } from './start-reader.ts';

/** Names the server's system, such as "Debian GNU/Linux 13"; "" when it doesn't tell. */
export async function detectOS(connection: Connection): Promise<string> {
  const known = banners.find(([sign]) => sign.test(connection.serverVersion))?.[1];
  if (known) return known;
  const { stdout } = await runCommand(connection, unixProbe, { largestAnswer: 65_536 });
  const name = stdout.split(answerMark)[1]?.trim();
  if (name) return name.replace(/\p{Cc}/gu, '').slice(0, longestName);
  // Without a Unix shell the probe fails as a whole.
  const windows = await runCommand(connection, 'cmd.exe /c ver', { largestAnswer: 65_536 });
  return /Microsoft Windows/.exec(windows.stdout)?.[0] ?? '';
}

/** It is stored with the host, and synced. */
const longestName = 80;

/** Devices that take no ordinary commands, by how their SSH server names itself. */
const banners: [RegExp, string][] = [
  [/^ROSSSH/, 'MikroTik RouterOS'],
  [/^Cisco/, 'Cisco IOS'],
  [/^HUAWEI/i, 'Huawei VRP'],
  [/^Comware/, 'H3C Comware'],
  [/for_Windows/, 'Microsoft Windows'],
];

// The distribution's own name, else the kernel's: "uname -a" would also name the machine. In one line, as csh wants it.
const unixProbe = `sh -c '${[
  'name=$(sed -n "s/^PRETTY_NAME=//p" /etc/os-release /usr/lib/os-release 2>/dev/null | head -n 1 | tr -d "\\"")',
  '[ "$name" ] || name=$(sw_vers 2>/dev/null | sed "s/^[^:]*:[[:space:]]*//" | head -n 2 | tr "\\n" " ")',
  '[ "$name" ] || name=$(uname -s)',
  printMark,
  'echo "$name"',
].join('; ')}'`;
