export interface DockerCalls {
  /** A poll costs the server two commands at most: it sees what containers do, and what else is new when some come or go. */
  getDockerOverview(sessionId: string, isPoll?: boolean): Promise<DockerOverview>;
  dockerContainerAction(sessionId: string, containerId: string, action: DockerAction): Promise<void>;
  /** An empty service means the whole project; only that can be removed, and its volumes stay. */
  dockerComposeAction(
    sessionId: string,
    project: string,
    service: string,
    action: DockerAction | 'remove',
  ): Promise<void>;
  /** A volume's id is its name. Force never reaches further than to what is named: an image in use stays. */
  dockerRemoveResource(
    sessionId: string,
    kind: DockerResourceKind,
    id: string,
    force: boolean,
  ): Promise<void>;
  dockerInspectResource(sessionId: string, kind: DockerResourceKind, id: string): Promise<unknown>;
  /** False: only images without a tag. True: every image that no container uses. */
  dockerPruneImages(sessionId: string, all: boolean): Promise<void>;
}

export type DockerAction = 'start' | 'stop' | 'restart';
export type DockerResourceKind = 'container' | 'image' | 'volume' | 'network';

/** Lists keep their order from one answer to the next; the screen sorts nothing. */
export interface DockerOverview {
  status: DockerStatus;
  composeProjects: DockerComposeProject[];
  /** Containers outside any project. */
  standaloneContainers: DockerContainer[];
  /** All of them, stopped ones too. */
  containers: DockerContainer[];
  images: DockerImage[];
  volumes: DockerVolume[];
  networks: DockerNetwork[];
  /** Milliseconds since 1970. */
  updatedAt: number;
}

/** A Docker that can't be used is an answer, not a rejection. Unknown texts are empty. */
export interface DockerStatus {
  installed: boolean;
  available: boolean;
  composeAvailable: boolean;
  dockerVersion: string;
  apiVersion: string;
  os: string;
  arch: string;
  composeVersion: string;
  errorCode: '' | 'not_installed' | 'permission_denied' | 'unavailable';
  message: string;
}

export interface DockerComposeProject extends DockerGroup {
  workingDir: string;
  configFiles: string[];
  services: DockerComposeService[];
}

export interface DockerComposeService extends DockerGroup {
  containers: DockerContainer[];
}

export interface DockerGroup {
  name: string;
  /** "running" only when all containers run; "partial" when some do. */
  status: 'running' | 'partial' | 'restarting' | 'exited';
  runningCount: number;
  totalCount: number;
}

export interface DockerContainer {
  id: string;
  name: string;
  image: string;
  /** Docker's word; "running" enables stop and shell. */
  state: string;
  /** For display, as is `ports`. */
  status: string;
  /** Milliseconds since 1970; 0 when unknown. */
  createdAt: number;
  ports: string;
  networks: string[];
  /** Both empty outside a project. */
  composeProject: string;
  composeService: string;
}

export interface DockerImage {
  /** With the picked name before it where the image has several: "app:latest sha256:...". */
  id: string;
  repository: string;
  tag: string;
  size: string;
  createdAt: number;
  /** Names of containers, stopped ones too. */
  usedBy: string[];
}

export interface DockerVolume {
  name: string;
  driver: string;
  scope: string;
  mountpoint: string;
  /** Empty when it would take long to find out. */
  size: string;
  inUse: boolean;
}

export interface DockerNetwork {
  id: string;
  name: string;
  driver: string;
  scope: string;
  internal: boolean;
}
