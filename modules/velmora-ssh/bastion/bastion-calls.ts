import type { BastionCalls } from '#contract/ssh/bastion.ts';
import { asRejection } from '#modules/velmora-ssh/connection/connect-failure.ts';
import { startDeadline } from '#modules/velmora-ssh/connection/deadline.ts';
import { instanceAddress, serverOf } from './instance-address.ts';
import { requestInstance } from './instance-request.ts';

export function createBastionCalls({ timeLimitSec = 30 } = {}): BastionCalls {
  return {
    async zorvaneRequest(access, method, path, body) {
      const deadline = startDeadline(serverOf(instanceAddress(access.baseUrl, path)), timeLimitSec);
      try {
        return await requestInstance(access, method, path, body, deadline.signal);
      } catch (error) {
        throw asRejection(error);
      } finally {
        deadline.stop();
      }
    },
  };
}
