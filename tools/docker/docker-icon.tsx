export const DockerIcon = () => null;
