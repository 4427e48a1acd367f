/*
 * Reads the certificates that the system trusts and posts them to the thread that started this
 * one.
 */
import { getCACertificates } from 'node:tls';
import { parentPort } from 'node:worker_threads';

parentPort?.postMessage(getCACertificates('system'));
