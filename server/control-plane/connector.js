#!/usr/bin/env node
import { readFileSync } from 'node:fs'
import { request } from 'node:https'

/**
 * Plays the program that serves a secure address: it reads its token once, and holds a line to the control plane until it
 * is ended. As the real one it is told nothing but the token's file, so that the token says all else.
 */
const AGAIN_MS = 1_000

const file = process.argv[process.argv.indexOf('--token-file') + 1]
const { origin, secret, trust } = JSON.parse(Buffer.from(readFileSync(file, 'utf8'), 'base64url').toString())

function connect() {
  const line = request(`${origin}/v1/connector`, { headers: { authorization: `Bearer ${secret}` }, ca: trust })
  const again = () => setTimeout(connect, AGAIN_MS)
  line.on('response', (answer) => {
    // Its token is no longer good.
    if (answer.statusCode === 401) process.exit(1)
    answer.resume()
    answer.on('error', () => {})
    answer.on('close', again)
  })
  line.on('error', again)
  line.end()
}
connect()
