import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process';

/** Runs a script in Node.js as another user, who may have no access to the program itself. Only root can do that. */
export const runAs = (uid: number, script: string, stdio: StdioOptions = 'ignore'): ChildProcess =>
  spawn(process.execPath, ['-e', `process.setuid(${uid});\n${script}`], { cwd: '/', stdio });
