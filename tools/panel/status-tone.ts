/**
 * How good or bad a state is; StatusDot passes it on as data-tone.
 */
export type StatusTone = 'success' | 'warning' | 'danger' | 'neutral';
