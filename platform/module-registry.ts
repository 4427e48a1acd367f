import type { AppModules, ModuleRegistry } from '#contract/platform.ts';
import type { DeviceServices } from './device-services.ts';
import { findDistantMachine } from './distant-machine.ts';
import { hostCalls } from './host-calls.ts';
import type { HostConnection } from './host-connection.ts';

export function createModuleRegistry(
  connection: HostConnection,
  device: Pick<DeviceServices, 'share' | 'isPhone'>,
): ModuleRegistry {
  const atOnce = callsAnsweredAtOnce(connection);
  const shareFile = async (title: string, uri: string, mimeType: string) => {
    // Its answer shows that our host still has its port: another program there would hand out a file of its own.
    await connection.call('VelmoraFiles', 'listDownloads', []);
    await device.share.file(title, uri, mimeType);
  };
  const createHandle = (name: keyof AppModules) => {
    const offered = connection.facts.get().operations[name] ?? [];
    if (!offered.length) return null;
    return {
      ...hostCalls(connection, name, offered as never[]),
      ...Object.fromEntries(Object.entries(atOnce).filter(([operation]) => offered.includes(operation))),
      ...(name === 'VelmoraSSH' && { listen: connection.listen.bind(connection, name) }),
      ...(name === 'VelmoraFiles' && {
        // Only the page has the system's share sheet.
        shareDownload: (uri: string, title: string) => shareFile(title, uri, ''),
        // The user sits before the page, whose system may have an app that takes the file.
        ...(findDistantMachine(connection.facts.get(), device) !== null && {
          openFile: (uri: string, mimeType = '') => shareFile(fileName(uri), uri, mimeType),
        }),
      }),
    };
  };
  const handles = {
    VelmoraSSH: createHandle('VelmoraSSH'),
    VelmoraFiles: createHandle('VelmoraFiles'),
    VelmoraUpdater: createHandle('VelmoraUpdater'),
  } as unknown as AppModules;
  return { find: (name) => handles[name] };
}

const fileName = (uri: string): string => decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1));

/** The app doesn't await these, so nothing can wait for the host here. */
const callsAnsweredAtOnce = (connection: HostConnection) => ({
  acknowledgeOutput: (...args: [sessionId: string, characters: number]) => {
    // A session may have ended meanwhile.
    connection.call('VelmoraSSH', 'acknowledgeOutput', args).catch(() => {});
  },
  getPrivateDirectory: () => connection.facts.get().privateDirectory,
});
