import type { SystemdCalls } from '#contract/ssh/systemd.ts';
import { stringifyInTurns } from '#modules/velmora-ssh/in-turns.ts';
import type { Sessions } from '#modules/velmora-ssh/session.ts';
import { changeService } from './change-service.ts';
import { createServiceLooks } from './poll-services.ts';
import { readServiceDetail } from './service-detail.ts';
import { followLogsCommand, readServiceLogs } from './service-logs.ts';

export function createSystemdCalls(sessions: Sessions): SystemdCalls {
  const look = createServiceLooks();
  return {
    async getSystemdOverview(sessionId, isPoll = false) {
      return stringifyInTurns(await look(sessions.findConnection(sessionId), isPoll));
    },
    async getSystemdServiceDetail(sessionId, unit, userScope) {
      const connection = sessions.findConnection(sessionId);
      return JSON.stringify(await readServiceDetail(connection, unit, userScope));
    },
    async getSystemdServiceLogs(sessionId, unit, count, userScope) {
      const entries = await readServiceLogs(sessions.findConnection(sessionId), unit, count, userScope);
      return JSON.stringify({ entries, updatedAt: Date.now() });
    },
    async systemdServiceAction(sessionId, unit, action, userScope) {
      const connection = sessions.findConnection(sessionId);
      return JSON.stringify(await changeService(connection, unit, action, userScope));
    },
    async getSystemdFollowLogsCommand(sessionId, unit, userScope) {
      const command = await followLogsCommand(sessions.findConnection(sessionId), unit, userScope);
      return JSON.stringify({ command, appendNewline: true });
    },
  };
}
