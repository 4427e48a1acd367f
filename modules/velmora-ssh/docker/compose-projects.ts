import type { DockerComposeProject, DockerContainer, DockerGroup } from '#contract/ssh/docker.ts';
import { mapInTurns } from '#modules/velmora-ssh/in-turns.ts';

export type Labels = Record<string, string>;

/** Compose marks its containers, so projects show without it and without their files. */
export function composeProjects(containers: DockerContainer[], labelsOf: (id: string) => Labels) {
  const projects = Map.groupBy(
    containers.filter(({ composeProject }) => composeProject),
    ({ composeProject }) => composeProject,
  );
  return mapInTurns([...projects].sort(byName), ([name, members]): DockerComposeProject => {
    const labels = labelsOf(members[0]?.id ?? '');
    const services = Map.groupBy(members, ({ composeService }) => composeService);
    return {
      ...groupOf(name, members),
      workingDir: labels['com.docker.compose.project.working_dir'] ?? '',
      configFiles: (labels['com.docker.compose.project.config_files'] ?? '').split(',').filter(Boolean),
      services: [...services]
        .sort(byName)
        .map(([service, own]) => ({ ...groupOf(service, own), containers: own })),
    };
  });
}

const byName = ([a]: [string, unknown], [b]: [string, unknown]) => (a < b ? -1 : 1);

function groupOf(name: string, containers: DockerContainer[]): DockerGroup {
  const count = (wanted: string) => containers.filter(({ state }) => state === wanted).length;
  const runningCount = count('running');
  const totalCount = containers.length;
  let status: DockerGroup['status'] = 'exited';
  if (runningCount === totalCount) status = 'running';
  else if (runningCount) status = 'partial';
  else if (count('restarting')) status = 'restarting';
  return { name, status, runningCount, totalCount };
}
