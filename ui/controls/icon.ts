import type { ComponentType } from 'react';

/** An icon of `lucide-react`, or one drawn here that takes the same properties. */
export type Icon = ComponentType<{ size?: number; strokeWidth?: number; className?: string | undefined }>;
