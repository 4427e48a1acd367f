import type { SessionMarks, SSHConnectionConfig } from '#contract/ssh/connection.ts';
import type { NativeSession } from '#contract/ssh/session.ts';
import { connectionError } from './connect-errors.ts';
import { getVelmoraNativeModule } from './engine.ts';
import { logged } from './ssh-log.ts';

/** What the session manager asks of the engine to open and end connections. */
export class NativeSSHClient {
  /** Fails with `SSHHostKeyError` or `SSHAuthenticationError` where the user can help. */
  async connect(config: SSHConnectionConfig & SessionMarks): Promise<NativeSession> {
    const result = await getVelmoraNativeModule().connect(config);
    if (!result.ok) throw connectionError(result.error);
    return result.session;
  }

  detectOS(id: string): Promise<string> {
    return logged('os:detect:failed', async () => (await getVelmoraNativeModule().detectOS(id)).trim());
  }

  write(id: string, text: string): Promise<void> {
    return logged('write:failed', () => getVelmoraNativeModule().write(id, text));
  }

  resize(id: string, cols: number, rows: number): Promise<void> {
    return logged('resize:failed', () => getVelmoraNativeModule().resize(id, cols, rows));
  }

  disconnect(id: string): Promise<void> {
    return logged('disconnect:failed', () => getVelmoraNativeModule().disconnect(id));
  }

  /** Beside the terminal of this connection. */
  async hasAssistantAtWork(connectionId: string | null | undefined): Promise<boolean> {
    if (!connectionId) return false;
    const agents = await getVelmoraNativeModule().listAI();
    return agents.some(({ busy, terminalSessionId }) => busy && terminalSessionId === connectionId);
  }

  async writeToScreen(id: string, text: string): Promise<void> {
    await getVelmoraNativeModule().writeToScreen(id, text);
  }

  async forgetScreen(id: string): Promise<void> {
    await getVelmoraNativeModule().forgetScreen(id);
  }

  async respondToChallenge(challengeId: string, answers: string[]): Promise<void> {
    await getVelmoraNativeModule().respondToChallenge(challengeId, answers);
  }

  async cancelChallenge(challengeId: string): Promise<void> {
    await getVelmoraNativeModule().cancelChallenge(challengeId);
  }
}
