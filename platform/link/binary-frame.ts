import { frameHeaderSize, type frameKind } from '#contract/link.ts';

export type FrameKind = (typeof frameKind)[keyof typeof frameKind];

export interface Frame {
  kind: FrameKind;
  seq: number;
  channel: number;
  payload: Uint8Array;
}

/** Its number is filled in by `numberFrame` once it leaves. */
export function createFrame(kind: FrameKind, channel: number, payload: Uint8Array): Uint8Array<ArrayBuffer> {
  const frame = new Uint8Array(frameHeaderSize + payload.length);
  frame[0] = kind;
  new DataView(frame.buffer).setUint32(5, channel);
  frame.set(payload, frameHeaderSize);
  return frame;
}

export function numberFrame(frame: Uint8Array, seq: number): void {
  new DataView(frame.buffer, frame.byteOffset).setUint32(1, seq);
}

export function readFrame(bytes: Uint8Array): Frame {
  const header = new DataView(bytes.buffer, bytes.byteOffset, frameHeaderSize);
  return {
    kind: header.getUint8(0) as FrameKind,
    seq: header.getUint32(1),
    channel: header.getUint32(5),
    payload: bytes.subarray(frameHeaderSize),
  };
}
