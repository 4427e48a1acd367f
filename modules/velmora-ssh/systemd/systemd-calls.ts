import type { SystemdCalls } from '#contract/ssh/systemd.ts';
import type { Sessions } from '#modules/velmora-ssh/session.ts';
import { changeService } from './change-service.ts';
import { createServiceLooks } from './poll-services.ts';
import { readServiceDetail } from './service-detail.ts';
import { followLogsCommand, readServiceLogs } from './service-logs.ts';

export function createSystemdCalls(sessions: Sessions): SystemdCalls {
  const look = createServiceLooks();
  return {
    async getSystemdOverview(sessionId, isPoll = false) {
      return look(sessions.findConnection(sessionId), isPoll);
    },
    async getSystemdServiceDetail(sessionId, unit, userScope) {
      return readServiceDetail(sessions.findConnection(sessionId), unit, userScope);
    },
    async getSystemdServiceLogs(sessionId, unit, count, userScope) {
      const entries = await readServiceLogs(sessions.findConnection(sessionId), unit, count, userScope);
      return { entries, updatedAt: Date.now() };
    },
    async systemdServiceAction(sessionId, unit, action, userScope) {
      return changeService(sessions.findConnection(sessionId), unit, action, userScope);
    },
    async getSystemdFollowLogsCommand(sessionId, unit, userScope) {
      const command = await followLogsCommand(sessions.findConnection(sessionId), unit, userScope);
      return { command, appendNewline: true };
    },
  };
}
