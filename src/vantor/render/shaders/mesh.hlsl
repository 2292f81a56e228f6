// Triangles with a colour at each corner, nearest on top; and the way of a
// smoothed mesh from its own texture into the window.
#include "vantor/render/shaders/common.hlsl"

StructuredBuffer<MeshVertex> mesh_vertices : register(t1);
cbuffer MeshParamsBuffer : register(b1) { MeshParams mesh; };
Texture2D<float4> mesh_resolved : register(t2);

bool is_clipped(float2 pixel) {
  return any(pixel < mesh.mesh_clip.xy) || any(pixel >= mesh.mesh_clip.zw);
}

struct MeshCorner {
  float4 position : SV_Position;
  float4 color : COLOR0;
};

MeshCorner triangle_mesh_vs(uint vertex : SV_VertexID) {
  MeshVertex corner = mesh_vertices[vertex];
  float2 pixel = mesh.mesh_bounds.xy + corner.position.xy * mesh.mesh_bounds.zw;
  float2 part = pixel / mesh.mesh_style.zw;
  MeshCorner output;
  output.position = float4(part.x * 2 - 1, 1 - part.y * 2, corner.position.z, 1);
  output.color = corner.color;
  return output;
}

float4 triangle_mesh_ps(MeshCorner input) : SV_Target {
  if (is_clipped(input.position.xy)) discard;
  return premultiplied(input.color) * mesh.mesh_style.x;
}

float4 mesh_blit_vs(uint vertex : SV_VertexID) : SV_Position {
  return position_of(mesh.mesh_bounds.xy + corner_of(vertex) * mesh.mesh_bounds.zw);
}

float4 mesh_blit_ps(float4 position : SV_Position) : SV_Target {
  if (is_clipped(position.xy)) discard;
  int2 texel = int2(position.xy - mesh.mesh_bounds.xy);
  return mesh_resolved.Load(int3(texel, 0)) * mesh.mesh_style.x;
}
