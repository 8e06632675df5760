/** Importing `node:http` by name reads all that it exports, and with it a second HTTP client that takes 30 ms to load. */
export const { Agent, createServer, maxHeaderSize, request } = process.getBuiltinModule('node:http')
