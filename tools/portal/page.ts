/*
 * Draws the state of the portal as plain HTML forms and applies what they send back to the same
 * `Portal` that answers the devices. Hidden fields carry the device, the entry or the fault, and
 * the pressed button tells the action as `do`. A change is answered with a redirect, so the result
 * is drawn by the GET that follows. The page keeps no state of its own.
 */
import type { ServerResponse } from 'node:http'
import { portalFaults, type Portal, type PortalDevice, type PortalEntry, type PortalFault } from './portal.ts'

/** One plain page: every device with its playlists, and what the portal shall do wrong. */
export function portalPage(portal: Portal, method: string, url: URL, body: string, response: ServerResponse) {
  if (method === 'POST') {
    change(portal, new URLSearchParams(body))
    // With 303 the browser fetches `/` by GET, so reloading the page doesn't send the form a
    // second time.
    return response.writeHead(303, { Location: '/' }).end()
  }
  const linked = url.pathname === '/portal/link' ? portal.devices.get(url.searchParams.get('d') ?? '') : undefined
  const isSignedIn = linked && [linked.key, linked.nextKey].includes(url.searchParams.get('k'))
  if (url.pathname !== '/' && !isSignedIn) return response.writeHead(404).end('No such device, or another key')
  // A link shows its own device alone, while `/` shows all of them in the order in which they
  // first asked.
  const devices = isSignedIn ? [linked] : [...portal.devices.values()]
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(`<!doctype html>
<title>Portal</title>
<meta name="viewport" content="width=device-width">
<style>body { font: 16px sans-serif; margin: 2em } form { margin: 0.4em 0 } input { margin-right: 0.4em }</style>
<h1>Portal</h1>
${devices.map(deviceSection).join('') || '<p>No device has asked yet.</p>'}
<h2>What it does wrong</h2>
${Object.entries(portalFaults)
  .map(([name, does]) => {
    const isOn = portal.faults.has(name as PortalFault)
    return `<form method="post">${hidden({ fault: name })}<button>${isOn ? 'Switch off' : 'Switch on'}</button> ${does}${isOn ? ' <b>(on)</b>' : ''}</form>`
  })
  .join('\n')}`)
}

/**
 * While a rotation is pending this shows `nextKey`, though the device may still use the old one.
 * The last form, made with a null entry, adds a playlist.
 */
function deviceSection({ id, key, nextKey, isKeyUsed, entries }: PortalDevice): string {
  return `<h2>Device ${id}</h2>
<form method="post">Key ${nextKey ?? key} ${hidden({ device: id })}
${
  isKeyUsed
    ? `<button name="do" value="refuse">Take its key no more</button>
       <button name="do" value="forget">Let it ask again</button>`
    : '(not used yet)'
}</form>
${entries.map((entry) => entryForm(id, entry)).join('\n')}
<h3>Add a playlist</h3>
${entryForm(id, null)}`
}

function entryForm(device: string, entry: PortalEntry | null): string {
  const field = (name: (typeof fields)[number]) =>
    `<input name="${name}" placeholder="${name}" value="${escaped(entry?.[name] ?? '')}">`
  const buttons = entry
    ? `<button name="do" value="save">Save</button>
       <button name="do" value="lock">${entry.locked ? 'Unlock' : 'Lock'}</button>
       <button name="do" value="remove">Remove</button>`
    : '<button name="do" value="add">Add</button>'
  return `<form method="post">${hidden({ device, entry: String(entry?.id ?? '') })}${fields.map(field).join('')}${buttons}</form>`
}

/**
 * `entryForm` makes an input for each of these and `change` reads the same names back, so a field
 * added here appears in both.
 */
const fields = ['name', 'host', 'username', 'password', 'm3u_url'] as const

/**
 * Handles a fault's form first, as it has no device. A form that names an unknown device changes
 * nothing.
 */
function change(portal: Portal, form: URLSearchParams) {
  const fault = form.get('fault')
  if (fault !== null && Object.hasOwn(portalFaults, fault)) {
    const name = fault as PortalFault
    // `delete` returns false if the fault was off, and only then is it added: one button switches
    // both ways.
    if (!portal.faults.delete(name)) portal.faults.add(name)
    return
  }
  const device = portal.devices.get(form.get('device') ?? '')
  if (!device) return
  const entry = device.entries.find(({ id }) => String(id) === form.get('entry'))
  // A blank field becomes undefined, not an empty text. Saving copies that over the old value, so
  // emptying a field clears it.
  const typed = Object.fromEntries(fields.map((name) => [name, form.get(name)?.trim() || undefined]))
  // A filled `m3u_url` decides the kind, even if `host` is filled too.
  const content = { ...typed, name: typed.name ?? 'Playlist', kind: typed.m3u_url ? 'm3u_url' : 'xtream' } as const
  const action = form.get('do')
  // Once `isKeyUsed` is false, the device can fetch its present key again. The actions down to
  // `add` need no entry, so they come before the check for one.
  if (action === 'forget') device.isKeyUsed = false
  else if (action === 'refuse') portal.refuseKey(device)
  else if (action === 'add') portal.add(device, content)
  else if (!entry) return
  else if (action === 'save') portal.change(entry, content)
  else if (action === 'lock') portal.change(entry, { locked: !entry.locked })
  else if (action === 'remove') device.entries = device.entries.filter((one) => one !== entry)
}

const hidden = (values: Record<string, string>) =>
  Object.entries(values)
    .map(([name, value]) => `<input type="hidden" name="${name}" value="${escaped(value)}">`)
    .join('')

/**
 * `&` must be replaced first, or `<` would end as `&amp;lt;`. Single quotes stay as they are, so
 * attributes with such values need double quotes.
 */
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')
